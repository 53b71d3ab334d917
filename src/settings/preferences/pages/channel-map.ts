import { renderChannelMap } from '../custom/channel-map';
import type { PageContent } from '../rows';

export const channelMap: PageContent = {
  sections: [
    {
      title: 'Input',
      items: [
        {
          type: 'custom',
          label: 'Input channel mapping',
          keywords: 'record microphone device channels left right mono swap',
          keys: ['inputMap'],
          bare: true,
          render: (app) => renderChannelMap(app, 'input'),
        },
      ],
    },
    {
      title: 'Output',
      items: [
        {
          type: 'custom',
          label: 'Output channel mapping',
          keywords: 'playback speakers device channels left right swap surround',
          keys: ['outputMap'],
          bare: true,
          render: (app) => renderChannelMap(app, 'output'),
        },
      ],
    },
  ],
};
