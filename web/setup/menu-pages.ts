import { pdfPageCount } from '../../shared/setup/menu-document.ts'
import { dataUrlOf } from '../device/bytes.ts'
import { t } from '../i18n.ts'

/** The pages of a printed menu, on their way from the device to whoever reads them. */

const IMAGES: readonly string[] = ['image/jpeg', 'image/png', 'image/webp']
const PDF = 'application/pdf'
export const ACCEPTS = { images: IMAGES.join(','), pdf: `${PDF},.pdf` }

/** A larger photo is reduced: its letters stay readable, and it travels in seconds. */
const LARGE_BYTES = 900 * 1024
const LONGEST_SIDE = 1_800
const QUALITY = 0.82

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

export const pagesIn = (files: readonly MenuFile[]): number => files.reduce((count, file) => count + file.pageCount, 0)

const dataUrl = (file: Blob): Promise<string> =>
  dataUrlOf(file).catch(() => {
    throw new Error(t('error.INVALID_MEDIA'))
  })

async function pdfPages(file: File, { maxPages, maxPageBytes }: PageLimits, chosen: number): Promise<number> {
  if (file.size > maxPageBytes) throw new Error(t('error.MEDIA_TOO_LARGE'))
  const text = new TextDecoder('latin1').decode(await file.arrayBuffer())
  if (!text.startsWith('%PDF-')) throw new Error(t('error.MEDIA_TYPE_UNSUPPORTED'))
  const count = pdfPageCount(text)
  if (chosen + count > maxPages) throw new Error(t('error.IMPORT_TOO_MANY_PAGES'))
  if (!count) throw new Error(t('error.INVALID_MEDIA'))
  return count
}

/** One more file of the menu; null for one that is chosen already. */
export async function menuFile(file: File, chosen: readonly MenuFile[], limits: PageLimits): Promise<MenuFile | null> {
  const { name, size, type } = file
  const isPdf = type === PDF
  if (!isPdf && !IMAGES.includes(type)) throw new Error(t('mi.badFile', { name }))
  if (chosen.some((other) => other.name === name && other.size === size)) return null
  const before = pagesIn(chosen)
  const pageCount = isPdf ? await pdfPages(file, limits, before) : 1
  if (before + pageCount > limits.maxPages) throw new Error(t('error.IMPORT_TOO_MANY_PAGES'))
  return { file, pageCount, name, size, thumbnail: isPdf ? '' : URL.createObjectURL(file) }
}

async function reduced(page: Document, file: File): Promise<string | null> {
  const picture = await createImageBitmap(file).catch(() => null)
  if (!picture) return null
  const scale = Math.min(1, LONGEST_SIDE / Math.max(picture.width, picture.height))
  const canvas = page.createElement('canvas')
  canvas.width = Math.max(1, Math.round(picture.width * scale))
  canvas.height = Math.max(1, Math.round(picture.height * scale))
  canvas.getContext('2d')?.drawImage(picture, 0, 0, canvas.width, canvas.height)
  picture.close()
  return canvas.toDataURL('image/jpeg', QUALITY)
}

/** The file as it is sent. */
export async function preparedPage(page: Document, { file }: MenuFile): Promise<string> {
  const isLarge = file.type !== PDF && file.size > LARGE_BYTES
  return (isLarge && (await reduced(page, file))) || dataUrl(file)
}
