import { createHash } from 'node:crypto'

export type Photos = Map<string, { type: string; bytes: Buffer }>

/** Photos leave the state as references, so that a pull stays small; receipts print the logo itself. */
const PHOTO = /(?<!"logoDataUrl":)"data:(image\/(?:jpeg|png|webp));base64,([A-Za-z0-9+/]+={0,2})"/g

export const hasPhotos = (text: string): boolean => text.includes('data:image/')

export function withReferences(photos: Photos, text: string): string {
  if (!hasPhotos(text)) return text
  return text.replace(PHOTO, (_found, type: string, code: string) => {
    const bytes = Buffer.from(code, 'base64')
    const id = createHash('sha256').update(bytes).digest('hex')
    if (!photos.has(id)) photos.set(id, { type, bytes })
    return `"media:${id}"`
  })
}
