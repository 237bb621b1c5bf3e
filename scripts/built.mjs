import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { resolve } from 'node:path'

/** Builds the client and its server when their source has changed. */

const BUILT = 'dist'
const FOLDERS = ['console', 'dev', 'server', 'shared', 'web']
const FILES = ['display.html', 'index.html', 'package-lock.json', 'scripts/build.mjs', 'vite.config.ts']

function sourceHash() {
  const hash = createHash('sha256').update(process.env.CLIENT_RELEASE ?? '')
  const names = FOLDERS.flatMap((folder) => readdirSync(folder, { recursive: true }).map((name) => `${folder}/${name}`))
  // Editors keep hidden files and folders beside the source, also links that lead nowhere.
  const isSource = (name) => !/\/\.|\.test\.ts$/.test(name) && statSync(name).isFile()
  for (const name of [...names.filter(isSource).sort(), ...FILES]) hash.update(name).update(readFileSync(name))
  return hash.digest('hex')
}

function isRunning(id) {
  try {
    return process.kill(id, 0)
  } catch {
    return false
  }
}

/** Deletes what interrupted builds left behind. */
function deleteUnfinishedBuilds() {
  for (const name of readdirSync('.')) {
    const [, id] = /^dist-(\d+)$/.exec(name) ?? []
    if (!id || isRunning(Number(id))) continue
    try {
      rmSync(name, { recursive: true })
    } catch {
      // Its last step still writes there: the next build deletes it.
    }
  }
}

/** Builds the client and its server if their source has changed. Only a complete build replaces the previous one. */
export function ensureBuilt() {
  const hash = sourceHash()
  const hashFile = `${BUILT}/source`
  if (existsSync(hashFile) && readFileSync(hashFile, 'utf8') === hash) return
  console.log(
    isBuilt()
      ? 'Building what changed…'
      : 'Building the till and its shop server, which takes a moment the first time…',
  )
  deleteUnfinishedBuilds()
  const next = `${BUILT}-${process.pid}`
  const { status } = spawnSync(process.execPath, ['scripts/build.mjs', next], { stdio: 'inherit' })
  if (status !== 0) process.exit(status ?? 1)
  writeFileSync(`${next}/source`, hash)
  const previous = `${next}-old`
  if (existsSync(BUILT)) renameSync(BUILT, previous)
  renameSync(next, BUILT)
  rmSync(previous, { recursive: true, force: true })
}

export const isBuilt = () => existsSync(`${BUILT}/source`)
export const CLIENT = resolve(BUILT, 'client')
export const loadServer = () => import(`../${BUILT}/server.js`)
