import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright-core'
import { build, type Rollup } from 'vite'
import type { AndroidPage } from '../dev/android/page.ts'

let app: Promise<string> | undefined

/** Returns the simulated Android app as a script for `addInitScript`. */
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

/** Runs a function in the page, on the simulated Android app and its printer. */
export const callAndroid = <T>(page: Page, run: (android: AndroidPage) => T): Promise<T> =>
  page.evaluate(`(${run})(android)`) as Promise<T>
