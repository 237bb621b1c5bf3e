import { t } from '../i18n.ts'
import { dispatchChange } from '../ui/dispatch-change.ts'
import { hasTouchInput } from '../ui/page-focus.ts'
import { pickFile } from './files.ts'
import { askPhotoSource } from './photo-source.ts'
import { compressStaffPhoto, drawOnWhite } from './small-photo.ts'

/** Adds photos to forms, small enough to be sent with a command. */

const MAX_PHOTO_BYTES = 8 * 1024 * 1024
const LONGEST_SIDE = 1000
const QUALITY = 0.8

/** Never enlarges a small picture. */
function photoSize(width: number, height: number): { width: number; height: number } {
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height))
  return { width: Math.floor(width * scale), height: Math.floor(height * scale) }
}

/** The app's camera returns a data URL instead of a file. */
async function decodePhoto(photo: File | string): Promise<ImageBitmap> {
  if (typeof photo !== 'string') return createImageBitmap(photo)
  const image = new Image()
  image.src = photo
  await image.decode()
  return createImageBitmap(image)
}

async function toJpeg(page: Document, photo: File | string): Promise<string> {
  const picture = await decodePhoto(photo).catch(() => {
    throw new Error(t('photo.unreadable'))
  })
  const canvas = page.createElement('canvas')
  Object.assign(canvas, photoSize(picture.width, picture.height))
  drawOnWhite(canvas, picture)
  picture.close()
  return canvas.toDataURL('image/jpeg', QUALITY)
}

interface PhotoDeps {
  page: Document
  bridge: { offers(name: string): boolean; bridgeCall(name: string): unknown }
  toast(text: string): void
  showError(error: unknown): void
}

/** Settings forms may be redrawn while a photo is chosen. Null if the form was left. */
function currentForm(page: Document, form: HTMLFormElement): HTMLFormElement | null {
  const key = form.dataset.settingsForm
  if (form.isConnected || !key) return form.isConnected ? form : null
  return page.querySelector<HTMLFormElement>(`form[data-settings-form="${CSS.escape(key)}"]`)
}

/** Prevents saving before the photo is ready. Returns a function that allows it again. */
function disableSave(form: HTMLFormElement): () => void {
  const buttons = [...form.querySelectorAll<HTMLButtonElement>('[type="submit"]:not(:disabled)')]
  for (const button of buttons) button.disabled = true
  return () => {
    for (const button of buttons) button.disabled = false
  }
}

export function createPhotos({ page, bridge, toast, showError }: PhotoDeps) {
  let onPhotoTaken: (photo: string) => void = () => undefined

  /** The original photo, or null if the user cancels. */
  async function choosePhoto(title: string, camera?: 'user'): Promise<File | string | null> {
    if (bridge.offers('pickImage')) {
      return new Promise((resolve) => {
        onPhotoTaken = resolve
        bridge.bridgeCall('pickImage')
      })
    }
    const source = camera || !hasTouchInput(page) ? 'files' : await askPhotoSource(page, title)
    if (!source) return null
    return pickFile(page, 'image/*', source === 'camera' ? 'environment' : camera)
  }

  /** Puts a photo into the open form's field of this name. */
  async function pickPhoto(name: string): Promise<void> {
    const form = page.querySelector<HTMLFormElement>('#modal-form') ?? page.querySelector('#settings-form')
    const original = form && (await choosePhoto(t('common.addPhoto')))
    if (!original) return
    if (typeof original !== 'string' && original.size > MAX_PHOTO_BYTES) throw new Error(t('photo.tooLarge'))
    const enableSave = disableSave(form)
    try {
      const photo = await toJpeg(page, original)
      const field = currentForm(page, form)?.querySelector<HTMLInputElement>(`[name="${name}"]`)
      if (!field) return
      field.value = photo
      const preview = field.form?.querySelector<HTMLImageElement>(`[data-photo-preview="${name}"]`)
      if (preview) Object.assign(preview, { src: photo, hidden: false })
      // Updates other previews, and marks the sheet as unsaved.
      dispatchChange(field.closest('.photo-field, .field') ?? form)
      toast(t('photo.added'))
    } finally {
      enableSave()
    }
  }

  /** Small enough to be sent with a payment or a report. */
  async function compressPhoto(chosen: Promise<File | string | null>): Promise<string | null> {
    const photo = await chosen
    return photo && compressStaffPhoto(photo)
  }

  /** A photo as proof, or null if none was chosen. */
  const takePhoto = () => compressPhoto(choosePhoto(t('proof.photo')))
  const takeSelfie = () => compressPhoto(choosePhoto('', 'user'))

  /** The Android app delivers the photo by a window event. */
  page.defaultView?.addEventListener('tobrena-photo', (event) => {
    const { dataUrl, error } = (event as CustomEvent<{ dataUrl?: string; error?: string }>).detail ?? {}
    if (dataUrl) onPhotoTaken(dataUrl)
    else if (error) showError(new Error(error))
  })

  return { pickPhoto, takePhoto, takeSelfie }
}
