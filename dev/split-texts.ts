import { type Plugin, runnerImport } from 'vite'

const DICTIONARIES = 'web/locales/dictionaries.ts'
const PLUGIN_TEXTS = /shared\/plugins\/(\w+)\/texts\.ts$/
const I18N = 'web/i18n.ts'
const isI18n = (id: string) => id.endsWith(I18N)
const TEXTS_OF = 'texts-of-'

interface Loaded {
  dictionaries: Record<string, Record<string, unknown>>
  /** Of each plugin: its rules only ask which texts there are. */
  keys: Record<string, readonly string[]>
}

async function loadTexts(): Promise<Loaded> {
  const { DICTIONARIES: dictionaries } = (
    await runnerImport<Pick<Loaded, 'dictionaries'> & { DICTIONARIES: Loaded['dictionaries'] }>(`./${DICTIONARIES}`)
  ).module
  const plugins = (await runnerImport<Record<string, object>>('./shared/plugins/texts.ts')).module
  return {
    dictionaries: Object.fromEntries(Object.entries(dictionaries)),
    keys: Object.fromEntries(Object.entries(plugins).map(([id, texts]) => [id, Object.keys(texts)])),
  }
}

/** What takes the place of all texts in a built client: each language is a file that comes when it is asked for. */
const onDemand = (languages: readonly string[]) => `
const files = { ${languages.map((id) => `${id}: () => import('${TEXTS_OF}${id}')`)} }
export const DICTIONARIES = { ${languages.map((id) => `${id}: {}`)} }
const coming = {}
export function loadTexts(language) {
  coming[language] ??= files[language]().then((file) => { DICTIONARIES[language] = file.default })
    .catch((error) => { delete coming[language]; throw error })
  return coming[language]
}`

/** Builds each language as a file of its own: a till starts with the one that it shows, and the others follow. */
export function splitTexts(): Plugin {
  let texts: Promise<Loaded>
  return {
    name: 'split-texts',
    apply: 'build',
    enforce: 'pre',
    buildStart() {
      texts = loadTexts()
      // A small file of its own, so that the texts are on their way before the program has come.
      this.emitFile({ type: 'chunk', id: I18N, name: 'i18n' })
    },
    resolveId: (id) => (id.startsWith(TEXTS_OF) ? id : undefined),
    async load(id) {
      const { dictionaries, keys } = await texts
      if (id.startsWith(TEXTS_OF)) {
        const text = JSON.stringify(dictionaries[id.slice(TEXTS_OF.length)])
        return `export default JSON.parse(${JSON.stringify(text)})`
      }
      if (id.endsWith(DICTIONARIES)) return onDemand(Object.keys(dictionaries))
      const [, plugin = ''] = PLUGIN_TEXTS.exec(id) ?? []
      if (!plugin) return null
      const row = JSON.stringify(Object.fromEntries(Object.keys(dictionaries).map((language) => [language, ''])))
      return `const row = ${row}
export const texts = Object.fromEntries(${JSON.stringify(keys[plugin]?.join(' '))}.split(' ').map((key) => [key, row]))`
    },
    /** Made for its own sake only: whoever needs texts imports the file behind it. */
    generateBundle(_options, bundle) {
      for (const [name, made] of Object.entries(bundle)) {
        if (made.type === 'chunk' && !made.moduleIds.length && isI18n(made.facadeModuleId ?? '')) delete bundle[name]
      }
    },
    transformIndexHtml: {
      order: 'post',
      handler(_html, { bundle = {}, path }) {
        if (path !== '/index.html') return []
        const file = Object.values(bundle).find((made) => made.type === 'chunk' && made.moduleIds.some(isI18n))
        return [
          { tag: 'script', attrs: { type: 'module', async: true, crossorigin: true, src: `./${file?.fileName}` } },
        ]
      },
    },
  }
}
