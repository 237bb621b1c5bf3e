import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

const hashOf = (files: readonly string[]): string =>
  files.reduce((hash, file) => hash.update(readFileSync(file)), createHash('sha256')).digest('hex')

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
  return hashOf(files.filter((name) => name.endsWith('.ts') && !name.endsWith('.test.ts')).sort())
}

const IMPORT = /^import \{([^}]*)\} from '(\.[^']+)'/gm

/** The text of the file that each function of `looked-for.ts` stands in: what it gave counts until that changes. */
export function readingVersions(): ReadonlyMap<string, string> {
  const imports = readFileSync('server/file/looked-for.ts', 'utf8').matchAll(IMPORT)
  return new Map(
    Array.from(imports).flatMap(([, names = '', path = '']) => {
      const version = hashOf([join('server/file', path)])
      return (names.match(/\w+/g) ?? []).map((name) => [name, version] as const)
    }),
  )
}
