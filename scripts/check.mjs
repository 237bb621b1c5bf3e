import { spawnSync } from 'node:child_process'
import { dirname } from 'node:path'
import { allPass, codeChecks, ensureInstalled, tool } from './tools.mjs'

/** What the code itself says, and the tests of the subjects that changed: seconds, before every commit. */

const git = (...args) => String(spawnSync('git', args).stdout).split('\0')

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
const tests = folders.length ? [tool('vitest', 'run', '--project=rules', '--passWithNoTests', ...folders)] : []
await allPass(...codeChecks(), ...tests)
