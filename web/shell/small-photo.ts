/*
 * Turns a picture, given as a file or a data URL, into a JPEG data URL of at most 150,000
 * characters. The picture is decoded once, then drawn and encoded up to ten times until a result
 * fits. A source that isn't an image, can't be decoded or never fits ends in a translated error.
 */
import { dataUrlOf } from '../device/bytes.ts'
import { t } from '../i18n.ts'

/** Small enough that ten photos fit into a report. */

const MAX_DATA_URL_LENGTH = 150_000
const MAX_WIDTH = 1000
const BEST_QUALITY = 0.7
const WORST_QUALITY = 0.45
const SHRINK_FACTOR = 0.8
const MAX_ATTEMPTS = 10

/** JPEG turns transparent areas black, as in many logos. */
export function drawOnWhite(canvas: HTMLCanvasElement, picture: CanvasImageSource): void {
  const context = canvas.getContext('2d')
  if (!context) return
  context.fillStyle = 'white'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(picture, 0, 0, canvas.width, canvas.height)
}

function failUnreadable(): never {
  throw new Error(t('staff.photoUnreadable'))
}

async function decodeImage(text: string): Promise<HTMLImageElement> {
  const picture = new Image()
  picture.src = text
  await picture.decode().catch(failUnreadable)
  return picture
}

/** Reduces quality first, then size. */
export async function compressStaffPhoto(source: File | string): Promise<string> {
  const text = typeof source === 'string' ? source : await dataUrlOf(source).catch(failUnreadable)
  if (!text.startsWith('data:image/')) throw new Error(t('staff.chooseImage'))
  const picture = await decodeImage(text)
  const natural = picture.naturalWidth || 1
  let width = Math.min(natural, MAX_WIDTH)
  // The height follows the capped width: 4000 × 3000 becomes 1000 × 750. Very flat pictures keep
  // at least one row.
  let height = Math.max(1, Math.round((picture.naturalHeight * width) / natural))
  let quality = BEST_QUALITY
  for (let tried = 0; tried < MAX_ATTEMPTS; tried++) {
    // Each attempt draws the decoded original again, so losses from earlier attempts don't add up.
    const canvas = document.createElement('canvas')
    Object.assign(canvas, { width: Math.max(1, width), height: Math.max(1, height) })
    drawOnWhite(canvas, picture)
    const photo = canvas.toDataURL('image/jpeg', quality)
    if (photo.length <= MAX_DATA_URL_LENGTH) return photo
    // Size shrinks only once quality can't drop further. A width of 1000 then goes to 800, 640,
    // 512 and so on.
    if (quality > WORST_QUALITY) quality -= 0.1
    else {
      width = Math.round(width * SHRINK_FACTOR)
      height = Math.round(height * SHRINK_FACTOR)
    }
  }
  throw new Error(t('staff.photoTooLarge'))
}
