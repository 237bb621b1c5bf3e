import { readFileSync } from 'node:fs'
import type { IncomingMessage } from 'node:http'
import { build, type Connect, type Plugin, runnerImport } from 'vite'
import { DISPLAY_PAGE, isDisplayQuery } from '../shared/wire/short-cuts.ts'
import { BROWSERS, warnOldBrowsers } from './browsers.ts'

const DICTIONARIES = 'web/locales/dictionaries.ts'
/** The display's texts are found by their keys in these files. */
const SCREEN_FILES = ['web/device/display/screens.ts', 'web/device/display/page.ts']
const TEXT_KEYS = /'([a-z]+\.[\w.]+)'/g

type Texts = Record<string, Record<string, unknown>>

/** Reduces the dictionaries to the few texts that the display shows. */
function limitTexts(): Plugin {
  return {
    name: 'display-texts',
    enforce: 'pre',
    async load(id) {
      if (!id.endsWith(DICTIONARIES)) return null
      const { DICTIONARIES: dictionaries } = (await runnerImport<{ DICTIONARIES: Texts }>(`./${DICTIONARIES}`)).module
      const usedKeys = new Set(
        SCREEN_FILES.flatMap((file) => [...readFileSync(file, 'utf8').matchAll(TEXT_KEYS)].map(([, key]) => key)),
      )
      const usedTexts = Object.entries(dictionaries).map(([language, texts]) => {
        return [language, Object.fromEntries(Object.entries(texts).filter(([key]) => usedKeys.has(key)))]
      })
      return `export const DICTIONARIES = ${JSON.stringify(Object.fromEntries(usedTexts))}
export const loadFirstTexts = async () => undefined
export const loadTexts = loadFirstTexts`
    },
  }
}

interface BuildResult {
  output: ReadonlyArray<{ fileName: string; code?: string; source?: string | Uint8Array }>
}

/** Serves the display's page in development if the client is opened in that mode. */
const serveDisplayPage: Connect.NextHandleFunction = (request: IncomingMessage, _response, next) => {
  const [path = '', query = ''] = (request.url ?? '').split('?')
  if (path.endsWith('/') && isDisplayQuery(query)) request.url = `${path}${DISPLAY_PAGE}?${query}`
  next()
}

/**
 * Builds the customer's display separately: it shares no script with the till, so that neither waits for the other's.
 */
export function customerDisplay(): Plugin {
  return {
    name: 'customer-display',
    async generateBundle(_options, bundle) {
      const { output } = (await build({
        configFile: false,
        logLevel: 'silent',
        base: './',
        define: { 'import.meta.env.PROD': 'true', 'import.meta.env.DEV': 'false' },
        plugins: [warnOldBrowsers(), limitTexts()],
        build: { write: false, target: BROWSERS, rollupOptions: { input: DISPLAY_PAGE } },
      })) as BuildResult
      for (const { fileName, code, source } of output) {
        // The fonts are in both builds.
        if (!bundle[fileName]) this.emitFile({ type: 'asset', fileName, source: code ?? source ?? '' })
      }
    },
    configureServer: ({ middlewares }) => void middlewares.use(serveDisplayPage),
  }
}
