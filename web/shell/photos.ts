import { t } from '../i18n.ts'
import { tellChanged } from '../ui/list-changed.ts'
import { pickFile } from './files.ts'

/** A photo for a field of the open sheet, small enough to travel with its command. */

const MAX_PHOTO_BYTES = 8 * 1024 * 1024
const LONGEST_SIDE = 1000
const QUALITY = 0.8
/** What a photo that goes along with a payment may weigh: a slip stays readable. */
const PROOF_LENGTH = 150_000
const QUALITY_STEP = 0.2

/** The size that a picture is stored in; a small one stays as it is. */
function photoSize(width: number, height: number): { width: number; height: number } {
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height))
  return { width: Math.floor(width * scale), height: Math.floor(height * scale) }
}

async function asJpeg(page: Document, file: File, most = Number.POSITIVE_INFINITY): Promise<string> {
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
  let photo = canvas.toDataURL('image/jpeg', QUALITY)
  for (let quality = QUALITY; photo.length > most && quality > QUALITY_STEP; quality -= QUALITY_STEP) {
    photo = canvas.toDataURL('image/jpeg', quality - QUALITY_STEP)
  }
  return photo
}

export interface PhotoDeps {
  page: Document
  bridge: { offers(name: string): boolean; bridgeCall(name: string): unknown }
  toast(text: string): void
  showError(error: unknown): void
}

type Photo = string | null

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
  let waiting: (photo: Photo) => void = () => undefined

  async function choose(
    take: (photo: Photo) => void,
    { form, camera, most }: { form?: HTMLFormElement; camera?: 'user'; most?: number } = {},
  ): Promise<void> {
    if (bridge.offers('pickImage')) {
      waiting = take
      bridge.bridgeCall('pickImage')
      return
    }
    const file = await pickFile(page, 'image/*', camera)
    if (file && file.size > MAX_PHOTO_BYTES) throw new Error(t('photo.tooLarge'))
    const release = file && form ? holdSave(form) : () => undefined
    try {
      take(file && (await asJpeg(page, file, most)))
    } finally {
      release()
    }
  }

  async function pickPhoto(name: string): Promise<void> {
    const form = page.querySelector<HTMLFormElement>('#modal-form') ?? page.querySelector('#settings-form')
    if (!form) return
    await choose(
      (photo) => {
        const field = photo && formNow(page, form)?.querySelector<HTMLInputElement>(`[name="${name}"]`)
        if (!field) return
        field.value = photo
        const preview = field.form?.querySelector<HTMLImageElement>(`[data-photo-preview="${name}"]`)
        if (preview) Object.assign(preview, { src: photo, hidden: false })
        // For whoever shows it elsewhere, and for the sheet that now holds something unsaved.
        tellChanged(field.closest('.photo-field, .field') ?? form)
        toast(t('photo.added'))
      },
      { form },
    )
  }

  /** The photo itself; nothing when none was chosen. */
  const takePhoto = (): Promise<Photo> =>
    new Promise((resolve, reject) => choose(resolve, { most: PROOF_LENGTH }).catch(reject))
  /** Of whoever holds the device. */
  const takeSelfie = (): Promise<Photo> =>
    new Promise((resolve, reject) => choose(resolve, { camera: 'user' }).catch(reject))

  /** The Android app answers later, by an event of the window. */
  page.defaultView?.addEventListener('tobrena-photo', (event) => {
    const { dataUrl, error } = (event as CustomEvent<{ dataUrl?: string; error?: string }>).detail ?? {}
    if (dataUrl) waiting(dataUrl)
    else if (error) showError(new Error(error))
  })

  return { pickPhoto, takePhoto, takeSelfie }
}
