import { t } from '../i18n.ts'
import { pickFile } from './files.ts'

/** A photo for a field of the open sheet, small enough to travel with its command. */

const MAX_PHOTO_BYTES = 8 * 1024 * 1024
const LONGEST_SIDE = 1000
const QUALITY = 0.8

/** The size that a picture is stored in; a small one stays as it is. */
function photoSize(width: number, height: number): { width: number; height: number } {
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height))
  return { width: Math.floor(width * scale), height: Math.floor(height * scale) }
}

async function asJpeg(page: Document, file: File): Promise<string> {
  const picture = await createImageBitmap(file).catch(() => {
    throw new Error(t('photo.unreadable'))
  })
  const canvas = page.createElement('canvas')
  Object.assign(canvas, photoSize(picture.width, picture.height))
  const paper = canvas.getContext('2d')
  if (paper) {
    // A logo is often see-through, which a JPEG would turn black.
    paper.fillStyle = 'white'
    paper.fillRect(0, 0, canvas.width, canvas.height)
    paper.drawImage(picture, 0, 0, canvas.width, canvas.height)
  }
  picture.close()
  return canvas.toDataURL('image/jpeg', QUALITY)
}

export interface PhotoDeps {
  page: Document
  bridge: { offers(name: string): boolean; bridgeCall(name: string): unknown }
  toast(text: string): void
  showError(error: unknown): void
}

export function createPhotos({ page, bridge, toast, showError }: PhotoDeps) {
  let target = ''
  /** Whoever waits for a photo that belongs to no field. */
  let taken: ((photo: string | null) => void) | null = null

  function setPhoto(dataUrl: string): void {
    if (taken) {
      taken(dataUrl)
      taken = null
      return
    }
    const wanted = (form: string) => page.querySelector<HTMLInputElement>(`${form} [name="${target}"]`)
    const field = target && (wanted('#modal-form') ?? wanted('#settings-form'))
    if (!field) return
    field.value = dataUrl
    const preview = field.form?.querySelector<HTMLImageElement>(`[data-photo-preview="${target}"]`)
    if (preview) Object.assign(preview, { src: dataUrl, hidden: false })
    toast(t('photo.added'))
  }

  async function choose(): Promise<void> {
    if (bridge.offers('pickImage')) {
      bridge.bridgeCall('pickImage')
      return
    }
    const file = await pickFile(page, 'image/*')
    if (!file) {
      taken?.(null)
      taken = null
      return
    }
    if (file.size > MAX_PHOTO_BYTES) throw new Error(t('photo.tooLarge'))
    setPhoto(await asJpeg(page, file))
  }

  function pickPhoto(name: string): Promise<void> {
    target = name
    taken = null
    return choose()
  }

  /** The photo itself; nothing when none was chosen. */
  function takePhoto(): Promise<string | null> {
    return new Promise((resolve, reject) => {
      taken = resolve
      choose().catch(reject)
    })
  }

  /** The Android app answers later, by an event of the window. */
  page.defaultView?.addEventListener('tobrena-photo', (event) => {
    const { dataUrl, error } = (event as CustomEvent<{ dataUrl?: string; error?: string }>).detail ?? {}
    if (dataUrl) setPhoto(dataUrl)
    else if (error) showError(new Error(error))
  })

  return { pickPhoto, takePhoto }
}
