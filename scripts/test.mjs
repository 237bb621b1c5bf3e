import { allPass, codeChecks, ensureInstalled, tool } from './tools.mjs'

/** Everything a change must pass, from a fresh clone on. */
ensureInstalled()
await allPass(...codeChecks(), tool('vitest', 'run'))
