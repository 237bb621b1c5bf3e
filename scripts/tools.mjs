import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync, statSync } from 'node:fs'
import { checkUnlisted } from './unlisted.mjs'

/** Shared by the commands of this project: installs missing packages, and runs tools side by side. */

const LOCK = 'package-lock.json'
const INSTALLED = 'node_modules/.package-lock.json'

/** The builder of the client is another package on each kind of machine. npm leaves it out under a Node.js that can't run it. */
function hasBuilder() {
  const prefix = `node_modules/@rolldown/binding-${process.platform}-${process.arch}`
  const isForMachine = ([path]) => path.startsWith(prefix)
  const builders = Object.entries(JSON.parse(readFileSync(LOCK, 'utf8')).packages).filter(isForMachine)
  return !builders.length || builders.some(([path]) => existsSync(path))
}

/** Installs the packages on a fresh machine, and again when the lock file or the machine has changed. */
export function ensureInstalled() {
  if (existsSync(INSTALLED) && statSync(INSTALLED).mtimeMs >= statSync(LOCK).mtimeMs && hasBuilder()) return
  console.log('Installing packages…')
  const { status } = spawnSync('npm', ['ci', '--no-audit', '--no-fund'], { stdio: 'inherit' })
  if (status !== 0) process.exit(status ?? 1)
}

const elapsed = () => `${(performance.now() / 1000).toFixed(0)} s`

/** Runs a tool of node_modules. Prints its output only if it fails, and in one piece, since several run side by side. */
export async function runTool(name, ...args) {
  const output = []
  const passed = await run(name, args, (data) => output.push(data))
  if (!passed) process.stdout.write(Buffer.concat(output))
  console.log(`${passed ? 'Passed' : 'FAILED'} after ${elapsed()}: ${[name, ...args].join(' ')}`)
  return passed
}

/** Runs a tool, and prints its output at once. */
export const runVisibleTool = (name, ...args) => run(name, args, (data) => process.stdout.write(data))

function run(name, args, onOutput) {
  return new Promise((resolve) => {
    const manifest = JSON.parse(readFileSync(`node_modules/${name}/package.json`, 'utf8'))
    const bin = typeof manifest.bin === 'string' ? manifest.bin : Object.values(manifest.bin)[0]
    const child = spawn(process.execPath, [`node_modules/${name}/${bin}`, ...args], {
      env: { ...process.env, NO_COLOR: '1' },
    })
    child.stdout.on('data', onOutput)
    child.stderr.on('data', onOutput)
    child.on('close', (status) => resolve(status === 0))
  })
}

/** Checks types, lint, format, import cycles and unused code. */
export const runCodeChecks = () => [
  runTool('typescript', '-p', 'shared'),
  runTool('typescript', '-p', '.'),
  runTool('@biomejs/biome', 'check', '--error-on-warnings'),
  checkUnlisted(),
]

/** Ends the process with a failure unless every run passed. */
export async function requireAll(...runs) {
  const passed = await Promise.all(runs)
  if (passed.includes(false)) process.exit(1)
  console.log(`All passed in ${elapsed()}`)
}
