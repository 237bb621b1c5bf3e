import { createHash } from 'node:crypto'
import { recentRows } from '../../shared/core/long-list.ts'
import type { Settings } from '../../shared/schemas/settings.ts'
import { collectionNames } from '../../shared/state/collections.ts'
import type { State } from '../../shared/state/model.ts'
import { type Call, type Routes, refuse, STAFF_DEVICES } from '../call.ts'

export interface Photo {
  type: string
  bytes: Uint8Array
}

/** Photos by SHA-256 hash. */
export interface Photos {
  has(id: string): boolean
  get(id: string): Photo | undefined
  set(id: string, photo: Photo): unknown
}

export const photoId = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex')

const PHOTO_DATA_URL = /"data:(image\/(?:jpeg|png|webp));base64,([A-Za-z0-9+/]+={0,2})"/g

/** Searches for what few texts have a part of: in 90 MB, each "d" counts. */
export const hasPhotos = (text: string): boolean => text.includes(';base64,')

/**
 * Stores the photos of a text and replaces them by references, to keep answers small. The logo stays, since receipts
 * print it.
 */
export function withPhotoReferences(
  photos: Photos,
  text: string,
  { logoDataUrl: logo }: Partial<Settings> = {},
): string {
  if (!hasPhotos(text)) return text
  return text.replace(PHOTO_DATA_URL, (found, type: string, code: string) => {
    if (found === `"${logo}"`) return found
    const bytes = Buffer.from(code, 'base64')
    const id = photoId(bytes)
    if (!photos.has(id)) photos.set(id, { type, bytes })
    return `"media:${id}"`
  })
}

/** Photos of the setup stay in the state: they are few, and part of a copied setup. */
const SETUP_LISTS: readonly string[] = collectionNames('writable')
/** No command adds more rows than this to a list. */
const MAX_ADDED_ROWS = 100

/** Replaces photos by references in rows that a command has added or changed. */
export function replaceNewPhotos(photos: Photos, before: State, state: State): void {
  for (const [name, value] of Object.entries(state)) {
    if (!Array.isArray(value) || SETUP_LISTS.includes(name)) continue
    const previous = before[name as keyof State] as unknown
    const rows = recentRows<object>(value)
    // Growing lists keep their identity, so only their end is searched.
    const previousRows = new Set<unknown>(
      previous === value || !Array.isArray(previous) ? [] : recentRows<object>(previous),
    )
    for (let place = previous === value ? Math.max(0, rows.length - MAX_ADDED_ROWS) : 0; place < rows.length; place++) {
      if (previousRows.has(rows[place])) continue
      const text = JSON.stringify(rows[place])
      if (hasPhotos(text)) rows[place] = JSON.parse(withPhotoReferences(photos, text, state.settings))
    }
  }
}

export function mediaRoutes({ photos }: { photos: Photos }): Routes {
  function photo({ param }: Call) {
    const found = photos.get(param('id')) ?? refuse(404, 'MEDIA_NOT_FOUND', 'Photo not found')
    return { status: 200, content: found.bytes, headers: { 'content-type': found.type, 'cache-control': 'private' } }
  }
  return { 'GET /api/media/:id': [['owner', 'staff', ...STAFF_DEVICES], photo] }
}
