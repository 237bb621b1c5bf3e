import { allPass, codeChecks, ensureInstalled, tool } from './tools.mjs'

/** What the code itself says, and the tests of what changed: seconds, before every commit. */
ensureInstalled()
await allPass(...codeChecks(), tool('vitest', 'run', '--changed', '--project=rules', '--passWithNoTests'))
