/*
 * Asks where a photo should come from, in a sheet with one row for the camera and one for files,
 * and hands back the choice as a promise. A single click listener on the layer's root serves the
 * rows, the close button and the area around the dialog. What was tapped is read from the
 * data-photo-source attribute, which the close button carries without a value.
 */
import { t } from '../i18n.ts'
import { attributes, html } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { BACK_BUTTON, openLayer } from './layer.ts'

/** The user is asked first, since some phones open the gallery without offering the camera. */
type PhotoSource = 'camera' | 'files'

/** Returns null if the user cancels. */
export function askPhotoSource(page: Document, title: string): Promise<PhotoSource | null> {
  return new Promise((resolve) => {
    const sourceRow = (source: PhotoSource, icon: 'camera' | 'documents', label: string) =>
      listRow({ title: label, leading: uiIcon(icon), chevron: false, tap: { 'data-photo-source': source } })
    const layer = openLayer(
      page,
      html`<div class="modal-backdrop is-sheet">
        <section class="modal is-sheet" role="dialog" aria-modal="true" aria-label="${title}">
          <span class="sheet-handle" aria-hidden="true"></span>
          <div class="modal-head"><button type="button" class="icon-button" aria-label="${t('common.close')}" data-photo-source ${attributes(BACK_BUTTON)}>${uiIcon('close')}</button><h2>${title}</h2></div>
          <div class="modal-body">${listGroup([sourceRow('camera', 'camera', t('proof.camera')), sourceRow('files', 'documents', t('proof.files'))])}</div>
        </section>
      </div>`,
      () => resolve(null),
    )
    layer.root.addEventListener('click', (event) => {
      // Keeps the click from the sheet below.
      event.stopPropagation()
      const target = event.target as Element
      const chosen = target.closest<HTMLElement>('[data-photo-source]')
      // A tap on the title or the padding matches neither case, so the sheet stays open.
      if (!chosen && target !== layer.root) return
      // Resolved before closing, because a promise keeps its first result and the layer's own
      // callback resolves with null.
      resolve((chosen?.dataset.photoSource || null) as PhotoSource | null)
      layer.close()
    })
  })
}
