import { allPass, codeChecks, ensureInstalled, shownTool } from './tools.mjs'

/** Everything a change must pass, from a fresh clone on. */
ensureInstalled()
console.log('Checking types and lint, and running every test, in a browser too: a few minutes')
await allPass(...codeChecks(), shownTool('vitest', 'run', '--reporter=minimal', '--reporter=./scripts/progress.mjs'))
