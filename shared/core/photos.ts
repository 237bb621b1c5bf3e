import { fail } from './errors.ts'
import { assertEach, assertString, MAX_PHOTO_LENGTH } from './validate.ts'

const MAX_PHOTOS = 3
const MIN_PHOTO_LENGTH = 40
/** Refusals are shown on screen: they quote the start of a photo only. */
const QUOTED_LENGTH = 80
const ENCODED_IMAGE = /^data:image\/(?:jpeg|png|webp);base64,[A-Za-z0-9+/]+={0,2}$/

/** Checks the photos of a cash movement, and returns them: at most `MAX_PHOTOS`. */
export const cashPhotos = (value: unknown, path = 'data.photos'): string[] => proofPhotos(value, path, MAX_PHOTOS)

/** Checks the photos of a command, and returns them: images taken on the device, never links. */
export function proofPhotos(
  value: unknown,
  path: string,
  max: number,
  detail = 'Proof photos must be local encoded images',
): string[] {
  if (value === undefined || value === null) return []
  const photos = assertEach(value, path, { max }, (entry, at) => {
    const photo = assertString(entry, at, { max: MAX_PHOTO_LENGTH })
    if (photo.length < MIN_PHOTO_LENGTH || !ENCODED_IMAGE.test(photo)) {
      fail('INVALID_PHOTO', detail)
    }
    return photo
  })
  const duplicate = photos.find((photo, index) => photos.indexOf(photo) !== index)
  if (duplicate) fail('DUPLICATE', `${path} contains duplicate photo "${duplicate.slice(0, QUOTED_LENGTH)}…"`)
  return photos
}
