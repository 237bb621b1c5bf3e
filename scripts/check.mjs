import { spawnSync } from 'node:child_process'
import { dirname } from 'node:path'
import { allPass, codeChecks, ensureInstalled, tool } from './tools.mjs'

/** What the code itself says, and the tests of the subjects that changed: seconds, before every commit. */

const git = (...args) => String(spawnSync('git', args).stdout).split('\0')

/** They name what was forgotten where something is listed: a page that nobody wired, a command without a name for people. */
const LISTS = ['web/app/wiring.test.ts', 'web/shell/sync-sheet.test.ts']

/** Folders with work that isn't committed yet. Whoever imports them is heard by `npm test`, which takes minutes. */
function changedFolders() {
  const files = [
    ...git('diff', '-z', '--name-only', '--relative', 'HEAD'),
    ...git('ls-files', '-z', '--others', '--exclude-standard'),
  ]
  const tested = files.filter((file) => /^(shared|web|server|dev)\/.*\.ts$/.test(file))
  return [...new Set(tested.map((file) => `${dirname(file)}/`))]
}

ensureInstalled()
const folders = changedFolders()
const tests = folders.length ? [tool('vitest', 'run', '--project=rules', ...LISTS, ...folders)] : []
await allPass(...codeChecks(), ...tests)
