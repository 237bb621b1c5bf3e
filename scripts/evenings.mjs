import { ensureInstalled } from './tools.mjs'

/**
 * Plays so many evenings of money from a seed on, `node scripts/evenings.mjs 200 1`, and tells each kind of fault by its
 * smallest evening. With one evening it tells all of it. `plain` at the end plays them at a shop server that somebody else wrote.
 */
ensureInstalled()
const { runnerImport } = await import('vite')
const words = process.argv.slice(2)
const [count = 48, first = 1] = words.filter((word) => word !== 'plain').map(Number)
const { module } = await runnerImport('./dev/evening/many.ts')
await module.playMany(count, first, words.includes('plain'))
