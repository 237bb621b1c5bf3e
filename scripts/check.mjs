import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { ensureInstalled, requireAll, runCodeChecks, runTool } from './tools.mjs'

/** Checks the code, and runs the tests of the subjects that changed. Takes seconds, before every commit. */

const git = (...args) => String(spawnSync('git', args).stdout).split('\0')

/**
 * Tests that find what is missing in a list: a page that isn't wired, a command without a name for people, a function by which
 * the server finds old rows.
 */
const LIST_TESTS = ['web/app/wiring.test.ts', 'web/shell/sync-sheet.test.ts', 'server/file/looked-for.test.ts']

/** Changes in these files also run the simulated evenings, since they concern payments, refunds and their bookings. */
const MONEY_FILES =
  /^((web|shared)\/(accounts|cash|checkout|orders|payments|prepaid|receipts|sale|tickets|value)\/|web\/device\/refused\/|dev\/evening\/|server\/subjects\/(attempts|commands|paid-|payment|reconciling|table-charges))|money/
const EVENINGS_TEST = 'dev/evening/evening.test.ts'

/** Folders whose tests also cover the rules of another folder. */
const DEPENDENTS = {
  'shared/receipts': ['shared/checkout', 'shared/reports'],
  'shared/sale': ['shared/checkout'],
  'shared/value': ['shared/accounts', 'shared/orders', 'shared/prepaid'],
}

/** Finds the tests in the folders of uncommitted changes. `npm test` also runs those of files that import them, in minutes. */
function findTests() {
  const files = [
    ...git('diff', '-z', '--name-only', '--relative', 'HEAD'),
    ...git('ls-files', '-z', '--others', '--exclude-standard'),
  ]
  const changed = files.filter((file) => /^(shared|web|server|dev)\/.*\.ts$/.test(file))
  const dependents = changed.flatMap((file) => DEPENDENTS[dirname(file)] ?? [])
  const folders = [...new Set([...changed.map(dirname), ...dependents])].filter(existsSync)
  const tests = folders.flatMap((folder) =>
    readdirSync(folder).flatMap((name) => (name.endsWith('.test.ts') ? `${folder}/${name}` : [])),
  )
  return changed.some((file) => MONEY_FILES.test(file) && !file.endsWith('.test.ts'))
    ? [EVENINGS_TEST, ...tests]
    : tests
}

ensureInstalled()
const files = findTests()
const tests = files.length ? [runTool('vitest', 'run', '--project=rules', ...LIST_TESTS, ...files)] : []
await requireAll(...runCodeChecks(), ...tests)
