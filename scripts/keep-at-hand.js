/**
 * Has the page fetch every script of the program, also those that dialogs and encoders load when they are first
 * needed, as soon as the window stands. A page that stays open all day can then still save when its server is gone
 * or has a new version.
 *
 * @returns {import('vite').Plugin}
 */
export function keepAtHand() {
  return {
    name: 'keep-at-hand',
    transformIndexHtml: {
      order: 'post',
      handler: (_, { bundle = {} }) =>
        Object.values(bundle)
          .filter((file) => file.type === 'chunk' && !file.isEntry)
          .map(({ fileName }) => ({
            tag: 'link',
            attrs: { rel: 'modulepreload', href: `./${fileName}`, crossorigin: true, fetchpriority: 'low' },
            injectTo: 'body',
          })),
    },
  };
}
