import { type Plugin, runnerImport } from 'vite'

const DICTIONARIES = 'web/locales/dictionaries.ts'
/** What a plugin is put together from in its folder. */
const PLUGIN = /shared\/plugins\/(\w+)\/index\.ts$/
const TEXTS_OF = 'texts-of-'
const KEYS_OF = 'keys-of-'
const FIRST = '-first'
/** What a new device may say before its shop is there. */
const FIRST_FILES = [
  './shared/core/common-texts.ts',
  ...['access', 'device', 'members', 'shell', 'sign-in'].map((name) => `./web/locales/${name}.ts`),
  ...['access', 'core', 'device', 'server'].map((name) => `./shared/errors/${name}.ts`),
]

interface Loaded {
  dictionaries: Record<string, Record<string, unknown>>
  /** Of each plugin: whoever loads it only asks which texts there are. */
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

async function firstKeys(): Promise<ReadonlySet<string>> {
  const files = await Promise.all(FIRST_FILES.map((name) => runnerImport<Record<string, object>>(name)))
  return new Set(files.flatMap(({ module }) => Object.values(module).flatMap((texts) => Object.keys(texts))))
}

/** What takes the place of all texts in a built client: those of a language come when they are asked for. */
const onDemand = (languages: readonly string[]) => `
const files = { ${languages.map((id) => `${id}: [() => import('${TEXTS_OF}${id}${FIRST}'), () => import('${TEXTS_OF}${id}')]`)} }
export const DICTIONARIES = { ${languages.map((id) => `${id}: Object.create(null)`)} }
const coming = {}
function bring(language, count) {
  const name = language + count
  coming[name] ??= Promise.all(files[language].slice(0, count).map((load) => load()))
    .then((parts) => { for (const part of parts) Object.assign(DICTIONARIES[language], part.default) })
    .catch((error) => { delete coming[name]; throw error })
  return coming[name]
}
export const loadFirstTexts = (language) => bring(language, 1)
export const loadTexts = (language) => bring(language, 2)`

/** Builds each language as files of its own: a till starts with the one that it shows, and the others follow. */
export function splitTexts(): Plugin {
  let texts: Promise<Loaded>
  let first: Promise<ReadonlySet<string>>
  return {
    name: 'split-texts',
    apply: 'build',
    enforce: 'pre',
    buildStart() {
      texts = loadTexts()
      first = firstKeys()
    },
    resolveId(id, importer = '') {
      if (id.startsWith(TEXTS_OF)) return id
      // Anyone else who imports texts says them, and gets them as they are.
      const [, plugin] = PLUGIN.exec(importer) ?? []
      return plugin && id === './texts.ts' ? KEYS_OF + plugin : undefined
    },
    async load(id) {
      const { dictionaries, keys } = await texts
      if (id.startsWith(TEXTS_OF)) {
        const [language = '', isFirst] = [id.slice(TEXTS_OF.length).replace(FIRST, ''), id.endsWith(FIRST)]
        const known = await first
        const part = Object.entries(dictionaries[language] ?? {}).filter(([key]) => known.has(key) === isFirst)
        const text = JSON.stringify(Object.fromEntries(part))
        return `export default JSON.parse(${JSON.stringify(text)})`
      }
      if (id.endsWith(DICTIONARIES)) return onDemand(Object.keys(dictionaries))
      if (!id.startsWith(KEYS_OF)) return null
      const row = JSON.stringify(Object.fromEntries(Object.keys(dictionaries).map((language) => [language, ''])))
      return `const row = ${row}
export const texts = Object.fromEntries(${JSON.stringify(keys[id.slice(KEYS_OF.length)]?.join(' '))}.split(' ').map((key) => [key, row]))`
    },
  }
}
