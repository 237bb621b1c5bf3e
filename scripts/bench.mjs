import { ensureInstalled } from './tools.mjs'

/** Prints how fast the engine and the till are, beside what they promise. */
ensureInstalled()
const { runnerImport } = await import('vite')
const { module } = await runnerImport('./dev/bench/engine.ts')
module.benchEngine()
