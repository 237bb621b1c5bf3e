import { t } from '../i18n.ts'
import { attributes, html } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { BACK, openLayer } from './layer.ts'

/** Where a photo comes from. A phone whose gallery opens at once may offer no camera there. */
type PhotoSource = 'camera' | 'files'

/** Asked over the open sheet; nothing when somebody changes their mind. */
export function askPhotoSource(page: Document, title: string): Promise<PhotoSource | null> {
  return new Promise((resolve) => {
    const way = (source: PhotoSource, icon: 'camera' | 'documents', label: string) =>
      listRow({ title: label, leading: uiIcon(icon), chevron: false, tap: { 'data-photo-source': source } })
    const layer = openLayer(
      page,
      html`<div class="modal-backdrop is-sheet">
        <section class="modal is-sheet" role="dialog" aria-modal="true" aria-label="${title}">
          <span class="sheet-handle" aria-hidden="true"></span>
          <div class="modal-head"><button type="button" class="icon-button" aria-label="${t('common.close')}" data-photo-source ${attributes(BACK)}>${uiIcon('close')}</button><h2>${title}</h2></div>
          <div class="modal-body">${listGroup([way('camera', 'camera', t('proof.camera')), way('files', 'documents', t('proof.files'))])}</div>
        </section>
      </div>`,
      () => resolve(null),
    )
    layer.root.addEventListener('click', (event) => {
      // The sheet underneath hears nothing of it.
      event.stopPropagation()
      const target = event.target as Element
      const chosen = target.closest<HTMLElement>('[data-photo-source]')
      if (!chosen && target !== layer.root) return
      resolve((chosen?.dataset.photoSource || null) as PhotoSource | null)
      layer.close()
    })
  })
}
