import type { Plugin } from 'vite'

const PROGRAM = 'web/app/program.ts'

/** The page opens with a few small files. What they ask for next is on its way meanwhile. */
export function earlyProgram(): Plugin {
  return {
    name: 'early-program',
    transformIndexHtml: {
      order: 'post',
      handler(html, { bundle = {}, path }) {
        const program = Object.values(bundle).find(
          (made) => made.type === 'chunk' && made.facadeModuleId?.endsWith(PROGRAM),
        )
        if (program?.type !== 'chunk' || path !== '/index.html') return []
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
