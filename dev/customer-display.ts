import { readFileSync } from 'node:fs'
import type { IncomingMessage } from 'node:http'
import { build, type Connect, type Plugin, runnerImport } from 'vite'
import { DISPLAY_PAGE, isDisplayQuery } from '../shared/wire/short-cuts.ts'
import { BROWSERS, tellOldBrowsers } from './browsers.ts'

const DICTIONARIES = 'web/locales/dictionaries.ts'
/** Whoever writes a text into the display's screens names it there. */
const SCREENS = ['web/device/display/screens.ts', 'web/device/display/page.ts']
const NAMES = /'([a-z]+\.[\w.]+)'/g

type Texts = Record<string, Record<string, unknown>>

/** The few texts that a customer reads, in every language: a display asks for no others. */
function displayTexts(): Plugin {
  return {
    name: 'display-texts',
    enforce: 'pre',
    async load(id) {
      if (!id.endsWith(DICTIONARIES)) return null
      const { DICTIONARIES: all } = (await runnerImport<{ DICTIONARIES: Texts }>(`./${DICTIONARIES}`)).module
      const named = new Set(
        SCREENS.flatMap((file) => [...readFileSync(file, 'utf8').matchAll(NAMES)].map(([, key]) => key)),
      )
      const own = Object.entries(all).map(([language, texts]) => {
        return [language, Object.fromEntries(Object.entries(texts).filter(([key]) => named.has(key)))]
      })
      return `export const DICTIONARIES = ${JSON.stringify(Object.fromEntries(own))}
export const loadFirstTexts = async () => undefined
export const loadTexts = loadFirstTexts`
    },
  }
}

interface Built {
  output: ReadonlyArray<{ fileName: string; code?: string; source?: string | Uint8Array }>
}

/** Vite gives the page of the customer's display where the client is asked for by that mode. */
const chosen: Connect.NextHandleFunction = (request: IncomingMessage, _response, next) => {
  const [path = '', query = ''] = (request.url ?? '').split('?')
  if (path.endsWith('/') && isDisplayQuery(query)) request.url = `${path}${DISPLAY_PAGE}?${query}`
  next()
}

/** Builds the customer's display apart: it shares no file with the till, so that neither waits for the other's. */
export function customerDisplay(): Plugin {
  return {
    name: 'customer-display',
    async generateBundle(_options, bundle) {
      const { output } = (await build({
        configFile: false,
        logLevel: 'silent',
        base: './',
        define: { 'import.meta.env.PROD': 'true', 'import.meta.env.DEV': 'false' },
        plugins: [tellOldBrowsers(), displayTexts()],
        build: { write: false, target: BROWSERS, rollupOptions: { input: DISPLAY_PAGE } },
      })) as Built
      for (const { fileName, code, source } of output) {
        // Both have the typeface.
        if (!bundle[fileName]) this.emitFile({ type: 'asset', fileName, source: code ?? source ?? '' })
      }
    },
    configureServer: ({ middlewares }) => void middlewares.use(chosen),
  }
}
