import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { resolve } from 'node:path'

/** The built client and its server, which follow their source. */

const BUILT = 'dist'
const PARTS = ['console', 'dev', 'server', 'shared', 'web']
const FILES = ['display.html', 'index.html', 'package-lock.json', 'scripts/build.mjs', 'vite.config.ts']

function sourceHash() {
  const hash = createHash('sha256').update(process.env.CLIENT_RELEASE ?? '')
  const inside = PARTS.flatMap((folder) => readdirSync(folder, { recursive: true }).map((name) => `${folder}/${name}`))
  const isSource = (name) => /\.\w+$/.test(name) && !name.endsWith('.test.ts')
  for (const name of [...inside.filter(isSource).sort(), ...FILES]) hash.update(name).update(readFileSync(name))
  return hash.digest('hex')
}

function isRunning(id) {
  try {
    return process.kill(id, 0)
  } catch {
    return false
  }
}

/** What builds left behind that were broken off. */
function clearAway() {
  for (const name of readdirSync('.')) {
    const [, id] = /^dist-(\d+)$/.exec(name) ?? []
    if (!id || isRunning(Number(id))) continue
    try {
      rmSync(name, { recursive: true })
    } catch {
      // Its last step still writes there: the next build finds it.
    }
  }
}

/** Builds what changed. Only a whole build takes the place of the one before. */
export function ensureBuilt() {
  const hash = sourceHash()
  const mark = `${BUILT}/source`
  if (existsSync(mark) && readFileSync(mark, 'utf8') === hash) return
  console.log(
    isBuilt()
      ? 'Building what changed…'
      : 'Building the till and its shop server, which takes a moment the first time…',
  )
  clearAway()
  const fresh = `${BUILT}-${process.pid}`
  const { status } = spawnSync(process.execPath, ['scripts/build.mjs', fresh], { stdio: 'inherit' })
  if (status !== 0) process.exit(status ?? 1)
  writeFileSync(`${fresh}/source`, hash)
  const old = `${fresh}-old`
  if (existsSync(BUILT)) renameSync(BUILT, old)
  renameSync(fresh, BUILT)
  rmSync(old, { recursive: true, force: true })
}

export const isBuilt = () => existsSync(`${BUILT}/source`)
export const CLIENT = resolve(BUILT, 'client')
export const loadServer = () => import(`../${BUILT}/server.js`)
