import { createHash } from 'node:crypto'
import { recentRows } from '../../shared/core/long-list.ts'
import type { Settings } from '../../shared/schemas/settings.ts'
import { collectionNames } from '../../shared/state/collections.ts'
import type { State } from '../../shared/state/model.ts'
import { type Call, type Routes, refuse, WORKED_ON } from '../call.ts'

export interface Photo {
  type: string
  bytes: Uint8Array
}

/** Photos by their hash. */
export interface Photos {
  has(id: string): boolean
  get(id: string): Photo | undefined
  set(id: string, photo: Photo): unknown
}

export const photoId = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex')

const PHOTO = /"data:(image\/(?:jpeg|png|webp));base64,([A-Za-z0-9+/]+={0,2})"/g

export const hasPhotos = (text: string): boolean => text.includes('data:image/')

/** Photos leave the state as references, so that a pull stays small. Receipts print the logo itself, whatever it stands in. */
export function withReferences(photos: Photos, text: string, { logoDataUrl: logo }: Partial<Settings> = {}): string {
  if (!hasPhotos(text)) return text
  return text.replace(PHOTO, (found, type: string, code: string) => {
    if (found === `"${logo}"`) return found
    const bytes = Buffer.from(code, 'base64')
    const id = photoId(bytes)
    if (!photos.has(id)) photos.set(id, { type, bytes })
    return `"media:${id}"`
  })
}

/** Their pictures are as many as the menu has, and go along when a shop is set up like another. */
const SETUP: readonly string[] = collectionNames('writable')
/** More rows than one command adds to a list. */
const SOME_ROWS = 100

/** Puts references in the place of the photos that a command brought, in the rows that it made. */
export function referToPhotos(photos: Photos, before: State, state: State): void {
  for (const [name, value] of Object.entries(state)) {
    if (!Array.isArray(value) || SETUP.includes(name)) continue
    const known = before[name as keyof State] as unknown
    const rows = recentRows<object>(value)
    // Lists that only grow are the same as before.
    const others = new Set<unknown>(known === value || !Array.isArray(known) ? [] : recentRows<object>(known))
    for (let place = known === value ? Math.max(0, rows.length - SOME_ROWS) : 0; place < rows.length; place++) {
      if (others.has(rows[place])) continue
      const text = JSON.stringify(rows[place])
      if (hasPhotos(text)) rows[place] = JSON.parse(withReferences(photos, text, state.settings))
    }
  }
}

export function mediaRoutes({ photos }: { photos: Photos }): Routes {
  function photo({ param }: Call) {
    const found = photos.get(param('id')) ?? refuse(404, 'MEDIA_NOT_FOUND', 'Photo not found')
    return { status: 200, content: found.bytes, headers: { 'content-type': found.type, 'cache-control': 'private' } }
  }
  return { 'GET /api/media/:id': [['owner', 'staff', ...WORKED_ON], photo] }
}
