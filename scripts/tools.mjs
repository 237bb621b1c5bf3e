import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync, statSync } from 'node:fs'
import { allListed } from './unlisted.mjs'

/** What the commands of this project share: installing what is missing, and running tools side by side. */

const LOCK = 'package-lock.json'
const INSTALLED = 'node_modules/.package-lock.json'

/** What builds the client is another program on each kind of machine, and npm leaves it out under a Node.js that can't run it. */
function hasBuilder() {
  const own = `node_modules/@rolldown/binding-${process.platform}-${process.arch}`
  const isOwn = ([path]) => path.startsWith(own)
  const known = Object.entries(JSON.parse(readFileSync(LOCK, 'utf8')).packages).filter(isOwn)
  return !known.length || known.some(([path]) => existsSync(path))
}

/** Installs the packages on a fresh machine, and again when the lock file or the machine has changed. */
export function ensureInstalled() {
  if (existsSync(INSTALLED) && statSync(INSTALLED).mtimeMs >= statSync(LOCK).mtimeMs && hasBuilder()) return
  console.log('Installing packages…')
  const { status } = spawnSync('npm', ['ci', '--no-audit', '--no-fund'], { stdio: 'inherit' })
  if (status !== 0) process.exit(status ?? 1)
}

const seconds = () => `${(performance.now() / 1000).toFixed(0)} s`

/** Runs one tool of node_modules. What it says counts only if it fails, and comes in one piece: several run side by side. */
export async function tool(name, ...args) {
  const output = []
  const passed = await run(name, args, (data) => output.push(data))
  if (!passed) process.stdout.write(Buffer.concat(output))
  console.log(`${passed ? 'Passed' : 'FAILED'} after ${seconds()}: ${[name, ...args].join(' ')}`)
  return passed
}

/** Runs one whose output people follow. */
export const shownTool = (name, ...args) => run(name, args, (data) => process.stdout.write(data))

function run(name, args, hear) {
  return new Promise((resolve) => {
    const manifest = JSON.parse(readFileSync(`node_modules/${name}/package.json`, 'utf8'))
    const bin = typeof manifest.bin === 'string' ? manifest.bin : Object.values(manifest.bin)[0]
    const child = spawn(process.execPath, [`node_modules/${name}/${bin}`, ...args], {
      env: { ...process.env, NO_COLOR: '1' },
    })
    child.stdout.on('data', hear)
    child.stderr.on('data', hear)
    child.on('close', (status) => resolve(status === 0))
  })
}

/** Types, lint, format and import cycles, and what nobody uses. */
export const codeChecks = () => [
  tool('typescript', '-p', 'shared'),
  tool('typescript', '-p', '.'),
  tool('@biomejs/biome', 'check', '--error-on-warnings'),
  allListed(),
]

/** Ends with a failure unless every run passed. */
export async function allPass(...runs) {
  const passed = await Promise.all(runs)
  if (passed.includes(false)) process.exit(1)
  console.log(`All passed in ${seconds()}`)
}
