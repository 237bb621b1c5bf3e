import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

let program = ''

/** Tells whether figures, and what devices were told, were made by these rules. */
export function programVersion(): string {
  program ||= programHash()
  return program
}

function programHash(): string {
  const files = ['shared', 'server'].flatMap((folder) =>
    readdirSync(folder, { recursive: true }).map((name) => join(folder, String(name))),
  )
  const hash = createHash('sha256')
  for (const name of files.sort()) {
    if (name.endsWith('.ts') && !name.endsWith('.test.ts')) hash.update(readFileSync(name))
  }
  return hash.digest('hex')
}
