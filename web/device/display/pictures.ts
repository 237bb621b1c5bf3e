import { dataUrlOf } from '../bytes.ts'
import { askShop } from '../shop-answer.ts'

/** Returns the picture as a data URL, so that a display needs no further request. */
export async function readPicture(address: string): Promise<string> {
  const response = await askShop(address, { credentials: 'same-origin' })
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  return dataUrlOf(await response.blob())
}

/** The height of a logo on a large display, in pixels. */
const MAX_HEIGHT = 240

/** Returns the original if it is small or can't be drawn. */
export async function smallPicture(picture: string): Promise<string> {
  const image = new Image()
  image.src = picture
  await image.decode().catch(() => undefined)
  const { naturalWidth: width, naturalHeight: height } = image
  const canvas = document.createElement('canvas')
  const context = canvas.getContext('2d')
  if (!context || height <= MAX_HEIGHT) return picture
  Object.assign(canvas, { width: Math.round((width * MAX_HEIGHT) / height), height: MAX_HEIGHT })
  context.fillStyle = 'white'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  return canvas.toDataURL('image/jpeg')
}
