import { dataUrlOf } from '../bytes.ts'
import { askShop } from '../own-answer.ts'

/** A picture of the shop as text, which a display shows without asking anybody for it. */
export async function readPicture(address: string): Promise<string> {
  const response = await askShop(address, { credentials: 'same-origin' })
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  return dataUrlOf(await response.blob())
}

/** As tall as a large display shows a logo. */
const TALLEST = 240

/** A picture that can't be made smaller is sent as it is. */
export async function smallPicture(picture: string): Promise<string> {
  const image = new Image()
  image.src = picture
  await image.decode().catch(() => undefined)
  const { naturalWidth: width, naturalHeight: height } = image
  const paper = document.createElement('canvas')
  const pen = paper.getContext('2d')
  if (!pen || height <= TALLEST) return picture
  Object.assign(paper, { width: Math.round((width * TALLEST) / height), height: TALLEST })
  pen.fillStyle = 'white'
  pen.fillRect(0, 0, paper.width, paper.height)
  pen.drawImage(image, 0, 0, paper.width, paper.height)
  return paper.toDataURL('image/jpeg')
}
