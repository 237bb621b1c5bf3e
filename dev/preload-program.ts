/*
 * Adds modulepreload links for one built chunk and its direct static imports to the head of
 * `/index.html`.
 */
import type { Plugin } from 'vite'

const PROGRAM_MODULE = 'web/app/program.ts'

/** Preloads the program while the page's first, small files are still loading. */
export function preloadProgram(): Plugin {
  return {
    name: 'early-program',
    transformIndexHtml: {
      order: 'post',
      handler(html, { bundle = {}, path }) {
        const program = Object.values(bundle).find(
          (file) => file.type === 'chunk' && file.facadeModuleId?.endsWith(PROGRAM_MODULE),
        )
        // Without a bundle, as on the dev server, no chunk is found and the page gets no links.
        if (program?.type !== 'chunk' || path !== '/index.html') return []
        // A file that the page already names gets no second link.
        const files = [program.fileName, ...program.imports].filter((name) => !html.includes(name))
        return files.map((name) => ({
          tag: 'link',
          attrs: { rel: 'modulepreload', crossorigin: true, href: `./${name}` },
          injectTo: 'head',
        }))
      },
    },
  }
}
