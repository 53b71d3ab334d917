/**
 * Preloads all lazily loaded scripts after the start, including dialogs and encoders. A page that has been open for a
 * long time can then still save while its server is offline, or after an update.
 *
 * @returns {import('vite').Plugin}
 */
export function preloadScripts() {
  return {
    name: 'preload-scripts',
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
