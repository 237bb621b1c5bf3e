import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

let savedHash = ''

/** A hash of the program's source. Stored figures and devices' tags are outdated if it changes. */
export function programVersion(): string {
  savedHash ||= hashProgram()
  return savedHash
}

/** The source files of the server. Editors also keep hidden links there, which lead nowhere. */
export function serverFiles(): string[] {
  const names = ['shared', 'server'].flatMap((folder) =>
    readdirSync(folder, { recursive: true }).map((name) => join(folder, String(name))),
  )
  return names.filter((name) => name.endsWith('.ts') && !/\/\.|\.test\.ts$/.test(name)).sort()
}

function hashProgram(): string {
  const hash = createHash('sha256')
  for (const name of serverFiles()) hash.update(readFileSync(name))
  return hash.digest('hex')
}
