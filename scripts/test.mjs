import { allPass, ensureInstalled, tool } from './tools.mjs'

/** Everything a change must pass, from a fresh clone on. */
ensureInstalled()
await allPass(
  tool('typescript', '-p', 'shared'),
  tool('typescript', '-p', '.'),
  tool('@biomejs/biome', 'check', '--error-on-warnings'),
)
await allPass(tool('vitest', 'run'))
