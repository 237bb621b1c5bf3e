import { closeSync, fsyncSync, openSync, renameSync, writeFileSync } from 'node:fs'

/** Writes a file that is there whole or not at all, whatever happens to the power. */
export function replaceFile(path: string, content: string | Uint8Array): void {
  const file = openSync(`${path}.next`, 'w', 0o600)
  try {
    writeFileSync(file, content)
    fsyncSync(file)
  } finally {
    closeSync(file)
  }
  renameSync(`${path}.next`, path)
}
