import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'

/** Makes the names in a folder safe from a power cut, where the system knows how. */
export function syncFolder(path: string): void {
  try {
    const folder = openSync(path, 'r')
    fsyncSync(folder)
    closeSync(folder)
  } catch {
    // Windows keeps them by itself.
  }
}

/** Writes a file that is there whole or not at all, whatever happens to the power. */
export function replaceFile(path: string, content: string | Uint8Array): void {
  const next = `${path}.next`
  try {
    const file = openSync(next, 'w', 0o600)
    try {
      writeFileSync(file, content)
      fsyncSync(file)
    } finally {
      closeSync(file)
    }
    renameSync(next, path)
  } catch (error) {
    // Half a file must not take the room that a full disk still has.
    rmSync(next, { force: true })
    throw error
  }
  syncFolder(dirname(path))
}
