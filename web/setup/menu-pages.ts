import { pdfPageCount } from '../../shared/setup/menu-document.ts'
import { dataUrlOf } from '../device/bytes.ts'
import { t } from '../i18n.ts'

/** Checks the photos and PDFs of a printed menu, and prepares them for upload. */

const IMAGE_TYPES: readonly string[] = ['image/jpeg', 'image/png', 'image/webp']
const PDF_TYPE = 'application/pdf'
export const ACCEPTED_TYPES = { images: IMAGE_TYPES.join(','), pdf: `${PDF_TYPE},.pdf` }

/** Larger photos are scaled down: text stays readable, and the upload takes seconds. */
const LARGE_BYTES = 900 * 1024
const MAX_SIDE_PX = 1_800
const JPEG_QUALITY = 0.82

export interface MenuFile {
  file: File
  pageCount: number
  name: string
  size: number
  thumbnail: string
}

export interface PageLimits {
  maxPages: number
  maxPageBytes: number
}

export const countPages = (files: readonly MenuFile[]): number =>
  files.reduce((count, file) => count + file.pageCount, 0)

const readDataUrl = (file: Blob): Promise<string> =>
  dataUrlOf(file).catch(() => {
    throw new Error(t('error.INVALID_MEDIA'))
  })

/** Throws if the file is too large or damaged, or has too many pages. */
async function countPdfPages(file: File, { maxPages, maxPageBytes }: PageLimits, chosenPages: number): Promise<number> {
  if (file.size > maxPageBytes) throw new Error(t('error.MEDIA_TOO_LARGE'))
  const text = new TextDecoder('latin1').decode(await file.arrayBuffer())
  if (!text.startsWith('%PDF-')) throw new Error(t('error.MEDIA_TYPE_UNSUPPORTED'))
  const count = pdfPageCount(text)
  if (chosenPages + count > maxPages) throw new Error(t('error.IMPORT_TOO_MANY_PAGES'))
  if (!count) throw new Error(t('error.INVALID_MEDIA'))
  return count
}

/** Throws if the file can't be used. Null if it was already chosen. */
export async function createMenuFile(
  file: File,
  chosen: readonly MenuFile[],
  limits: PageLimits,
): Promise<MenuFile | null> {
  const { name, size, type } = file
  const isPdf = type === PDF_TYPE
  if (!isPdf && !IMAGE_TYPES.includes(type)) throw new Error(t('mi.badFile', { name }))
  if (chosen.some((existing) => existing.name === name && existing.size === size)) return null
  const chosenPages = countPages(chosen)
  const pageCount = isPdf ? await countPdfPages(file, limits, chosenPages) : 1
  if (chosenPages + pageCount > limits.maxPages) throw new Error(t('error.IMPORT_TOO_MANY_PAGES'))
  return { file, pageCount, name, size, thumbnail: isPdf ? '' : URL.createObjectURL(file) }
}

/** Returns a data URL, or null if the browser can't read the photo. */
async function scaleDown(page: Document, file: File): Promise<string | null> {
  const picture = await createImageBitmap(file).catch(() => null)
  if (!picture) return null
  const scale = Math.min(1, MAX_SIDE_PX / Math.max(picture.width, picture.height))
  const canvas = page.createElement('canvas')
  canvas.width = Math.max(1, Math.round(picture.width * scale))
  canvas.height = Math.max(1, Math.round(picture.height * scale))
  canvas.getContext('2d')?.drawImage(picture, 0, 0, canvas.width, canvas.height)
  picture.close()
  return canvas.toDataURL('image/jpeg', JPEG_QUALITY)
}

/** Returns a data URL. Large photos are scaled down. */
export async function encodePage(page: Document, { file }: MenuFile): Promise<string> {
  const isLarge = file.type !== PDF_TYPE && file.size > LARGE_BYTES
  return (isLarge && (await scaleDown(page, file))) || readDataUrl(file)
}
