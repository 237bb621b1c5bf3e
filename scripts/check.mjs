import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { allPass, codeChecks, ensureInstalled, tool } from './tools.mjs'

/** What the code itself says, and the tests of the subjects that changed: seconds, before every commit. */

const git = (...args) => String(spawnSync('git', args).stdout).split('\0')

/**
 * They name what was forgotten where something is listed: a page that nobody wired, a command without a name for people, what
 * the server finds old rows by.
 */
const LISTS = ['web/app/wiring.test.ts', 'web/shell/sync-sheet.test.ts', 'server/file/looked-for.test.ts']

/** Where money is asked for, kept, booked and given back: evenings of it are played as well. */
const MONEY =
  /^((web|shared)\/(accounts|cash|checkout|orders|payments|prepaid|receipts|sale|tickets|value)\/|web\/device\/refused\/|dev\/evening\/|server\/subjects\/(attempts|commands|paid-|payment|reconciling|table-charges))|money/
const EVENINGS = 'dev/evening/evening.test.ts'

/** What these do shows in the commands that build on them, and their tests. */
const BUILT_ON = {
  'shared/receipts': ['shared/checkout', 'shared/reports'],
  'shared/sale': ['shared/checkout'],
  'shared/value': ['shared/accounts', 'shared/orders', 'shared/prepaid'],
}

/** The tests beside work that isn't committed yet. Whoever imports it is heard by `npm test`, which takes minutes. */
function testsBeside() {
  const files = [
    ...git('diff', '-z', '--name-only', '--relative', 'HEAD'),
    ...git('ls-files', '-z', '--others', '--exclude-standard'),
  ]
  const tested = files.filter((file) => /^(shared|web|server|dev)\/.*\.ts$/.test(file))
  const builtOn = tested.flatMap((file) => BUILT_ON[dirname(file)] ?? [])
  const folders = [...new Set([...tested.map(dirname), ...builtOn])].filter(existsSync)
  const beside = folders.flatMap((folder) =>
    readdirSync(folder).flatMap((name) => (name.endsWith('.test.ts') ? `${folder}/${name}` : [])),
  )
  return tested.some((file) => MONEY.test(file) && !file.endsWith('.test.ts')) ? [EVENINGS, ...beside] : beside
}

ensureInstalled()
const beside = testsBeside()
const tests = beside.length ? [tool('vitest', 'run', '--project=rules', ...LISTS, ...beside)] : []
await allPass(...codeChecks(), ...tests)
