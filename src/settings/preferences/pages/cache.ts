import { renderStorage } from '../custom/storage';
import type { PageContent } from '../rows';

export const cache: PageContent = {
  sections: [
    {
      title: 'Browser Storage',
      items: [
        {
          type: 'custom',
          label: 'Storage used by Quavelle in this browser',
          keywords: 'disk cache quota space persistent storage recovery delete clear',
          keys: [],
          bare: true,
          render: renderStorage,
        },
      ],
    },
  ],
};
