import type { Plugin } from 'vite'

/** The oldest browsers that the client runs in. */
export const BROWSERS = ['safari16.4', 'chrome111', 'firefox121']

const NEEDED_BROWSERS = 'iOS / Safari 16.4, Chrome / WebView 111, Firefox 121'
const TOO_OLD_TEXTS = {
  en: `This browser is too old. The till needs ${NEEDED_BROWSERS}, or later.`,
  id: `Browser ini masih versi lama. Kasir butuh ${NEEDED_BROWSERS}, atau yang lebih baru.`,
  fr: `Ce navigateur est trop ancien. La caisse demande ${NEEDED_BROWSERS}, ou plus récent.`,
}

/** Runs in any browser. It looks for the features of the program that the oldest supported browsers learnt last. */
const CHECK_SCRIPT = `(function () {
  try {
    new RegExp('(?<=a)')
    if ([].toSorted && CSS.supports('selector(:has(a))')) return
  } catch (error) {}
  var texts = ${JSON.stringify(TOO_OLD_TEXTS)}
  var says = texts[navigator.language.slice(0, 2)] || texts.en
  document.write('<p style="margin: 20vh auto; max-width: 30em; padding: 0 1em; font: 18px sans-serif">' + says + '</p>')
  // All that follows is no page any more, but words that nobody sees.
  document.write('<plaintext style="display: none">')
})()`

/** Shows a text in browsers that are too old, before they fail on the program. */
export function warnOldBrowsers(): Plugin {
  return {
    name: 'tell-old-browsers',
    transformIndexHtml: {
      order: 'pre',
      handler: () => [{ tag: 'script', children: CHECK_SCRIPT, injectTo: 'head' }],
    },
  }
}
