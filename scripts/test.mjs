import { availableParallelism } from 'node:os'
import { allPass, codeChecks, ensureInstalled, shownTool } from './tools.mjs'

/** Everything a change must pass, from a fresh clone on. */
ensureInstalled()
console.log('Checking types and lint, and running every test, in a browser too: a few minutes')
// A story and its browser wait for each other: a few more than there are cores keep all of them busy.
const workers = `--maxWorkers=${Math.ceil(availableParallelism() * 1.25)}`
const reporters = ['--reporter=minimal', '--reporter=./scripts/progress.mjs']
await allPass(...codeChecks(), shownTool('vitest', 'run', workers, ...reporters))
