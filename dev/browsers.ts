import type { Plugin } from 'vite'

/** The oldest browsers that the client runs in. */
export const BROWSERS = ['safari16.4', 'chrome111', 'firefox121']

const NEEDED = 'iOS / Safari 16.4, Chrome / WebView 111, Firefox 121'
const TOO_OLD = {
  en: `This browser is too old. The till needs ${NEEDED}, or later.`,
  id: `Browser ini masih versi lama. Kasir butuh ${NEEDED}, atau yang lebih baru.`,
  fr: `Ce navigateur est trop ancien. La caisse demande ${NEEDED}, ou plus récent.`,
}

/** Any browser can read this. It asks for what the program uses and each of the oldest ones has learnt last. */
const SCRIPT = `(function () {
  try {
    new RegExp('(?<=a)')
    if ([].toSorted && CSS.supports('selector(:has(a))')) return
  } catch (error) {}
  var texts = ${JSON.stringify(TOO_OLD)}
  var says = texts[navigator.language.slice(0, 2)] || texts.en
  document.write('<p style="margin: 20vh auto; max-width: 30em; padding: 0 1em; font: 18px sans-serif">' + says + '</p>')
  // All that follows is no page any more, but words that nobody sees.
  document.write('<plaintext style="display: none">')
})()`

/** Tells whoever opens a page in an older browser, before that stumbles over the program. */
export function tellOldBrowsers(): Plugin {
  return {
    name: 'tell-old-browsers',
    transformIndexHtml: {
      order: 'pre',
      handler: () => [{ tag: 'script', children: SCRIPT, injectTo: 'head' }],
    },
  }
}
