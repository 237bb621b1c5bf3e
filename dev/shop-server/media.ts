/*
 * Swaps photos embedded in a text for short references and serves their bytes back by reference.
 * Both sides work on the map that the caller passes in, keyed by the SHA-256 of the decoded bytes.
 */
import { createHash } from 'node:crypto'
import { type Call, type Routes, refuse } from './call.ts'

export type Photos = Map<string, { type: string; bytes: Buffer }>

/** Photos leave the state as references, so that a pull stays small; receipts print the logo itself. */
const PHOTO = /(?<!"logoDataUrl":)"data:(image\/(?:jpeg|png|webp));base64,([A-Za-z0-9+/]+={0,2})"/g

export const hasPhotos = (text: string): boolean => text.includes('data:image/')

export function withReferences(photos: Photos, text: string): string {
  if (!hasPhotos(text)) return text
  return text.replace(PHOTO, (_found, type: string, code: string) => {
    const bytes = Buffer.from(code, 'base64')
    const id = createHash('sha256').update(bytes).digest('hex')
    // Equal bytes give an equal id, so a photo that stands in several rows is held once, with the
    // type it first came with.
    if (!photos.has(id)) photos.set(id, { type, bytes })
    return `"media:${id}"`
  })
}

export function mediaRoutes({ photos }: { photos: Photos }): Routes {
  function photo({ param }: Call) {
    const found = photos.get(param('id')) ?? refuse(404, 'MEDIA_NOT_FOUND', 'Photo not found')
    return { status: 200, content: found.bytes, headers: { 'content-type': found.type, 'cache-control': 'private' } }
  }
  return { 'GET /api/media/:id': [['owner', 'device', 'staff'], photo] }
}
