import { ensureInstalled } from './tools.mjs'

/**
 * Simulates evenings of payments: `node scripts/evenings.mjs 200 1` plays 200 from seed 1 on, and prints the smallest evening for
 * each kind of fault. A single evening is printed whole. With `plain` at the end, they are at a third-party shop server.
 */
ensureInstalled()
const { runnerImport } = await import('vite')
const args = process.argv.slice(2)
const [count = 48, firstSeed = 1] = args.filter((arg) => arg !== 'plain').map(Number)
const { module } = await runnerImport('./dev/evening/many.ts')
await module.playMany(count, firstSeed, args.includes('plain'))
