import { type Plugin, runnerImport } from 'vite'

const DICTIONARIES = 'web/locales/dictionaries.ts'
/** The file that puts a plugin together. */
const PLUGIN_INDEX = /shared\/plugins\/(\w+)\/index\.ts$/
const TEXTS_PREFIX = 'texts-of-'
const KEYS_PREFIX = 'keys-of-'
const FIRST_SUFFIX = '-first'
/** Texts that a new device may show before it has a shop. */
const FIRST_FILES = [
  './shared/core/common-texts.ts',
  ...['access', 'device', 'members', 'shell', 'sign-in'].map((name) => `./web/locales/${name}.ts`),
  ...['access', 'core', 'device', 'server'].map((name) => `./shared/errors/${name}.ts`),
]

interface Loaded {
  dictionaries: Record<string, Record<string, unknown>>
  /** Text keys by plugin: its index needs no more of its texts. */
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

async function loadFirstKeys(): Promise<ReadonlySet<string>> {
  const files = await Promise.all(FIRST_FILES.map((name) => runnerImport<Record<string, object>>(name)))
  return new Set(files.flatMap(({ module }) => Object.values(module).flatMap((texts) => Object.keys(texts))))
}

/** Source of the module that replaces the dictionaries in a built client, and loads those of a language on demand. */
const lazyDictionaries = (languages: readonly string[]) => `
const files = { ${languages.map((id) => `${id}: [() => import('${TEXTS_PREFIX}${id}${FIRST_SUFFIX}'), () => import('${TEXTS_PREFIX}${id}')]`)} }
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
  let firstKeys: Promise<ReadonlySet<string>>
  return {
    name: 'split-texts',
    apply: 'build',
    enforce: 'pre',
    buildStart() {
      texts = loadTexts()
      firstKeys = loadFirstKeys()
    },
    resolveId(id, importer = '') {
      if (id.startsWith(TEXTS_PREFIX)) return id
      // Any other importer shows the texts, and gets the original file.
      const [, plugin] = PLUGIN_INDEX.exec(importer) ?? []
      return plugin && id === './texts.ts' ? KEYS_PREFIX + plugin : undefined
    },
    async load(id) {
      const { dictionaries, keys } = await texts
      if (id.startsWith(TEXTS_PREFIX)) {
        const [language = '', isFirst] = [
          id.slice(TEXTS_PREFIX.length).replace(FIRST_SUFFIX, ''),
          id.endsWith(FIRST_SUFFIX),
        ]
        const loadedFirstKeys = await firstKeys
        const part = Object.entries(dictionaries[language] ?? {}).filter(
          ([key]) => loadedFirstKeys.has(key) === isFirst,
        )
        const text = JSON.stringify(Object.fromEntries(part))
        return `export default JSON.parse(${JSON.stringify(text)})`
      }
      if (id.endsWith(DICTIONARIES)) return lazyDictionaries(Object.keys(dictionaries))
      if (!id.startsWith(KEYS_PREFIX)) return null
      const row = JSON.stringify(Object.fromEntries(Object.keys(dictionaries).map((language) => [language, ''])))
      return `const row = ${row}
export const texts = Object.fromEntries(${JSON.stringify(keys[id.slice(KEYS_PREFIX.length)]?.join(' '))}.split(' ').map((key) => [key, row]))`
    },
  }
}
