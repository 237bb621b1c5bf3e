import { rmSync } from 'node:fs'
import type { TestProject } from 'vitest/node'
import { ensureChromium } from '../dev/chromium.ts'
import { buildClient } from '../dev/served-client.ts'

declare module 'vitest' {
  interface ProvidedContext {
    /** The folder of the built client. */
    build: string
  }
}

/** Builds the client once for all stories, and installs a browser if there is none. */
export default async function setup(project: TestProject) {
  ensureChromium()
  if (!process.env.BUILT_CLIENT) console.log('Building the client for the stories…')
  process.env.BUILT_CLIENT ??= await buildClient('test')
  const build = process.env.BUILT_CLIENT
  project.provide('build', build)
  return () => rmSync(build, { recursive: true, force: true })
}
