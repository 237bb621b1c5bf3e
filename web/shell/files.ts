import { assertNotTraining } from '../device/assert-not-training.ts'
import { askShop } from '../device/shop-answer.ts'

/** Saves and opens files on the device. */

/** Slow devices read the file long after the click. */
const URL_LIFETIME_MS = 30_000

/** Throws during training. */
export function download(page: Document, name: string, content: string, type = 'text/csv;charset=utf-8'): void {
  assertNotTraining(page)
  saveFile(page, name, content, type)
}

/** Also allowed during training, for backups of the real shop. */
export function saveFile(page: Document, name: string, content: string, type: string): void {
  const url = URL.createObjectURL(new Blob([content], { type }))
  const link = page.createElement('a')
  link.href = url
  link.download = name
  link.click()
  setTimeout(() => URL.revokeObjectURL(url), URL_LIFETIME_MS)
}

/** Returns no files if the user cancels. */
function openChooser(
  page: Document,
  options: Partial<Pick<HTMLInputElement, 'accept' | 'multiple' | 'capture'>>,
): Promise<File[]> {
  return new Promise((resolve) => {
    const input = page.createElement('input')
    Object.assign(input, { type: 'file', hidden: true, ...options })
    const finish = () => {
      input.remove()
      resolve([...(input.files ?? [])])
    }
    input.addEventListener('change', finish)
    input.addEventListener('cancel', finish)
    // Safari deletes a field that isn't in the page while somebody looks for a file or takes a photo.
    page.body.append(input)
    input.click()
  })
}

export const pickFiles = (page: Document, accept: string): Promise<File[]> =>
  openChooser(page, { accept, multiple: true })

/** Returns null if the user cancels. With `camera`, a phone opens that camera. */
export async function pickFile(page: Document, accept: string, camera?: 'user' | 'environment'): Promise<File | null> {
  const [file = null] = await openChooser(page, { accept, ...(camera && { capture: camera }) })
  return file
}

/** Keeps the byte order mark, which `text()` drops and spreadsheets need. */
export async function fetchText(address: string, headers: Record<string, string> = {}): Promise<string> {
  const answer = await askShop(address, { credentials: 'same-origin', headers })
  if (!answer.ok) throw new Error(`HTTP ${answer.status}`)
  return new TextDecoder('utf-8', { ignoreBOM: true }).decode(await answer.arrayBuffer())
}
