import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright-core'
import { build, type Rollup } from 'vite'
import type { AndroidPage } from '../dev/android/page.ts'

let app: Promise<string> | undefined

/** The Android app's side of the page, as one script for `addInitScript`. */
export function androidApp(): Promise<string> {
  app ??= buildApp()
  return app
}

async function buildApp(): Promise<string> {
  const entry = fileURLToPath(new URL('../dev/android/page.ts', import.meta.url))
  const lib = { entry, formats: ['iife' as const], name: 'page' }
  const [{ output }] = (await build({ configFile: false, logLevel: 'error', build: { write: false, lib } })) as [
    Rollup.RollupOutput,
  ]
  return `if (location.protocol === 'http:') {${output[0].code}}`
}

/** What somebody does at the printer, or sees there. */
export const atPrinter = <T>(page: Page, look: (android: AndroidPage) => T): Promise<T> =>
  page.evaluate(`(${look})(android)`) as Promise<T>
