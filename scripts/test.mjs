import { availableParallelism } from 'node:os'
import { ensureInstalled, requireAll, runCodeChecks, runVisibleTool } from './tools.mjs'

/** Runs everything that a change must pass, also in a fresh clone. */
ensureInstalled()
console.log('Checking types and lint, and running every test, in a browser too: a few minutes')
// Tests and their browsers wait for each other: a few more workers than cores keep all cores busy.
const workers = `--maxWorkers=${Math.ceil(availableParallelism() * 1.25)}`
const reporters = ['--reporter=minimal', '--reporter=./scripts/progress.mjs']
await requireAll(...runCodeChecks(), runVisibleTool('vitest', 'run', workers, ...reporters))
