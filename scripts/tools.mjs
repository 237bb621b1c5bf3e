import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync, statSync } from 'node:fs'

/** What the commands of this project share: installing what is missing, and running tools side by side. */

const LOCK = 'package-lock.json'
const INSTALLED = 'node_modules/.package-lock.json'

/** Installs the packages on a fresh machine, and again when the lock file has changed. */
export function ensureInstalled() {
  if (existsSync(INSTALLED) && statSync(INSTALLED).mtimeMs >= statSync(LOCK).mtimeMs) return
  console.log('Installing packages…')
  const { status } = spawnSync('npm', ['ci', '--no-audit', '--no-fund'], { stdio: 'inherit' })
  if (status !== 0) process.exit(status ?? 1)
}

/** Runs one tool of node_modules. What it says counts only if it fails, and comes in one piece: several run side by side. */
export function tool(name, ...args) {
  return new Promise((resolve) => {
    const manifest = JSON.parse(readFileSync(`node_modules/${name}/package.json`, 'utf8'))
    const bin = typeof manifest.bin === 'string' ? manifest.bin : Object.values(manifest.bin)[0]
    const child = spawn(process.execPath, [`node_modules/${name}/${bin}`, ...args], {
      env: { ...process.env, NO_COLOR: '1' },
    })
    const output = []
    child.stdout.on('data', (data) => output.push(data))
    child.stderr.on('data', (data) => output.push(data))
    child.on('close', (status) => {
      if (status !== 0) process.stdout.write(Buffer.concat(output))
      resolve(status === 0)
    })
  })
}

/** Types, lint, format and import cycles. */
export const codeChecks = () => [
  tool('typescript', '-p', 'shared'),
  tool('typescript', '-p', '.'),
  tool('@biomejs/biome', 'check', '--error-on-warnings'),
]

/** Ends with a failure unless every run passed. */
export async function allPass(...runs) {
  const passed = await Promise.all(runs)
  if (passed.includes(false)) process.exit(1)
  console.log(`All passed in ${(performance.now() / 1000).toFixed(0)} s`)
}
