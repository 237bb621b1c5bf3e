import { askShop } from '../device/own-answer.ts'
import { assertNotTraining } from '../device/stays-here.ts'

/** Files to and from the device. */

/** A slow device is still reading the file when the tap has long been answered. */
const READING_TIME = 30_000

/** A table, unless its type says otherwise. */
export function download(page: Document, name: string, content: string, type = 'text/csv;charset=utf-8'): void {
  assertNotTraining(page)
  saveFile(page, name, content, type)
}

/** Also while somebody practises: for a backup, which holds the real shop. */
export function saveFile(page: Document, name: string, content: string, type: string): void {
  const url = URL.createObjectURL(new Blob([content], { type }))
  const link = page.createElement('a')
  link.href = url
  link.download = name
  link.click()
  setTimeout(() => URL.revokeObjectURL(url), READING_TIME)
}

/** Lets the user choose a file, or take it with one of the cameras; nothing when they change their mind. */
export function pickFile(page: Document, accept: string, camera?: 'user' | 'environment'): Promise<File | null> {
  return new Promise((resolve) => {
    const input = page.createElement('input')
    input.type = 'file'
    input.accept = accept
    if (camera) input.capture = camera
    input.addEventListener('change', () => resolve(input.files?.[0] ?? null))
    input.addEventListener('cancel', () => resolve(null))
    input.click()
  })
}

/** The same for any number of files. */
export function pickFiles(page: Document, accept: string): Promise<File[]> {
  return new Promise((resolve) => {
    const input = page.createElement('input')
    Object.assign(input, { type: 'file', accept, multiple: true })
    input.addEventListener('change', () => resolve([...(input.files ?? [])]))
    input.addEventListener('cancel', () => resolve([]))
    input.click()
  })
}

/** A file of the shop server as text. `text()` would drop the mark by which a spreadsheet knows its letters. */
export async function fetchText(address: string, headers: Record<string, string> = {}): Promise<string> {
  const answer = await askShop(address, { credentials: 'same-origin', headers })
  if (!answer.ok) throw new Error(`HTTP ${answer.status}`)
  return new TextDecoder('utf-8', { ignoreBOM: true }).decode(await answer.arrayBuffer())
}
