import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

let savedHash = ''

/** A hash of the program's source. Stored figures and devices' tags are outdated if it changes. */
export function programVersion(): string {
  savedHash ||= hashProgram()
  return savedHash
}

function hashProgram(): string {
  const files = ['shared', 'server'].flatMap((folder) =>
    readdirSync(folder, { recursive: true }).map((name) => join(folder, String(name))),
  )
  const hash = createHash('sha256')
  for (const name of files.sort()) {
    // Editors keep hidden links beside an open file, which lead nowhere.
    if (name.endsWith('.ts') && !/\/\.|\.test\.ts$/.test(name)) hash.update(readFileSync(name))
  }
  return hash.digest('hex')
}
