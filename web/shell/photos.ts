import { t } from '../i18n.ts'
import { tellChanged } from '../ui/list-changed.ts'
import { isTouched } from '../ui/page-focus.ts'
import { pickFile } from './files.ts'
import { askPhotoSource } from './photo-source.ts'
import { compressStaffPhoto, drawOnWhite } from './small-photo.ts'

/** A photo for a field of the open sheet, small enough to travel with its command. */

const MAX_PHOTO_BYTES = 8 * 1024 * 1024
const LONGEST_SIDE = 1000
const QUALITY = 0.8

/** The size that a picture is stored in; a small one stays as it is. */
function photoSize(width: number, height: number): { width: number; height: number } {
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height))
  return { width: Math.floor(width * scale), height: Math.floor(height * scale) }
}

/** A file of this device, or what the app's camera gave as text. */
async function pictureOf(photo: File | string): Promise<ImageBitmap> {
  if (typeof photo !== 'string') return createImageBitmap(photo)
  const image = new Image()
  image.src = photo
  await image.decode()
  return createImageBitmap(image)
}

async function asJpeg(page: Document, photo: File | string): Promise<string> {
  const picture = await pictureOf(photo).catch(() => {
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

/** The form that a photo was chosen for, also once its page was drawn anew; nothing when it was left meanwhile. */
function formNow(page: Document, form: HTMLFormElement): HTMLFormElement | null {
  const key = form.dataset.settingsForm
  if (form.isConnected || !key) return form.isConnected ? form : null
  return page.querySelector<HTMLFormElement>(`form[data-settings-form="${CSS.escape(key)}"]`)
}

/** Nothing is saved without the photo that was chosen for it. */
function holdSave(form: HTMLFormElement): () => void {
  const buttons = [...form.querySelectorAll<HTMLButtonElement>('[type="submit"]:not(:disabled)')]
  for (const button of buttons) button.disabled = true
  return () => {
    for (const button of buttons) button.disabled = false
  }
}

export function createPhotos({ page, bridge, toast, showError }: PhotoDeps) {
  /** Whoever waits for the photo that the app is taking. */
  let waiting: (photo: string) => void = () => undefined

  /** As it was taken or found; nothing when somebody changed their mind. */
  async function choose(title: string, camera?: 'user'): Promise<File | string | null> {
    if (bridge.offers('pickImage')) {
      return new Promise((resolve) => {
        waiting = resolve
        bridge.bridgeCall('pickImage')
      })
    }
    const source = camera || !isTouched(page) ? 'files' : await askPhotoSource(page, title)
    if (!source) return null
    return pickFile(page, 'image/*', source === 'camera' ? 'environment' : camera)
  }

  async function pickPhoto(name: string): Promise<void> {
    const form = page.querySelector<HTMLFormElement>('#modal-form') ?? page.querySelector('#settings-form')
    const chosen = form && (await choose(t('common.addPhoto')))
    if (!chosen) return
    if (typeof chosen !== 'string' && chosen.size > MAX_PHOTO_BYTES) throw new Error(t('photo.tooLarge'))
    const release = holdSave(form)
    try {
      const photo = await asJpeg(page, chosen)
      const field = formNow(page, form)?.querySelector<HTMLInputElement>(`[name="${name}"]`)
      if (!field) return
      field.value = photo
      const preview = field.form?.querySelector<HTMLImageElement>(`[data-photo-preview="${name}"]`)
      if (preview) Object.assign(preview, { src: photo, hidden: false })
      // For whoever shows it elsewhere, and for the sheet that now holds something unsaved.
      tellChanged(field.closest('.photo-field, .field') ?? form)
      toast(t('photo.added'))
    } finally {
      release()
    }
  }

  /** Small enough to travel with a payment or a report, whoever took it. */
  async function small(chosen: Promise<File | string | null>): Promise<string | null> {
    const photo = await chosen
    return photo && compressStaffPhoto(photo)
  }

  /** The proof of something; nothing when none was chosen. */
  const takePhoto = () => small(choose(t('proof.photo')))
  /** Of whoever holds the device. */
  const takeSelfie = () => small(choose('', 'user'))

  /** The Android app answers later, by an event of the window. */
  page.defaultView?.addEventListener('tobrena-photo', (event) => {
    const { dataUrl, error } = (event as CustomEvent<{ dataUrl?: string; error?: string }>).detail ?? {}
    if (dataUrl) waiting(dataUrl)
    else if (error) showError(new Error(error))
  })

  return { pickPhoto, takePhoto, takeSelfie }
}
