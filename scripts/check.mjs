import { allPass, tool } from './tools.mjs'

/** Types, lint, format, import cycles, and the tests of what changed: seconds, before every commit. */
await allPass(
  tool('typescript', '-p', 'shared'),
  tool('typescript', '-p', '.'),
  tool('@biomejs/biome', 'check', '--error-on-warnings'),
  tool('vitest', 'run', '--changed', '--project=rules', '--passWithNoTests', '--reporter=dot'),
)
