import { dataUrlOf } from '../device/bytes.ts'
import { t } from '../i18n.ts'

/** A photo small enough to travel inside a report, with nine others. */

const MAX_LENGTH = 150_000
const WIDEST = 1000
const BEST = 0.7
const WORST = 0.45
const SMALLER = 0.8
const TRIES = 10

/** A logo is often see-through, which a JPEG would turn black. */
export function drawOnWhite(canvas: HTMLCanvasElement, picture: CanvasImageSource): void {
  const paper = canvas.getContext('2d')
  if (!paper) return
  paper.fillStyle = 'white'
  paper.fillRect(0, 0, canvas.width, canvas.height)
  paper.drawImage(picture, 0, 0, canvas.width, canvas.height)
}

function unreadable(): never {
  throw new Error(t('staff.photoUnreadable'))
}

async function decoded(text: string): Promise<HTMLImageElement> {
  const picture = new Image()
  picture.src = text
  await picture.decode().catch(unreadable)
  return picture
}

/** Gives up quality first, then size. */
export async function compressStaffPhoto(source: File | string): Promise<string> {
  const text = typeof source === 'string' ? source : await dataUrlOf(source).catch(unreadable)
  if (!text.startsWith('data:image/')) throw new Error(t('staff.chooseImage'))
  const picture = await decoded(text)
  const natural = picture.naturalWidth || 1
  let width = Math.min(natural, WIDEST)
  let height = Math.max(1, Math.round((picture.naturalHeight * width) / natural))
  let quality = BEST
  for (let tried = 0; tried < TRIES; tried++) {
    const canvas = document.createElement('canvas')
    Object.assign(canvas, { width: Math.max(1, width), height: Math.max(1, height) })
    drawOnWhite(canvas, picture)
    const photo = canvas.toDataURL('image/jpeg', quality)
    if (photo.length <= MAX_LENGTH) return photo
    if (quality > WORST) quality -= 0.1
    else {
      width = Math.round(width * SMALLER)
      height = Math.round(height * SMALLER)
    }
  }
  throw new Error(t('staff.photoTooLarge'))
}
