import type { Client } from '../client/client.ts'
import type { FieldListener } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { attributes, classes, html, type Markup } from '../ui/html.ts'
import { type Buttons, ghost, iconButton, textButton } from '../ui/kit.ts'

/** Catalogue items that are selected for labels. The selection lasts until the client is closed. */

export function createLabelSelection(client: Pick<Client, 'render' | 'can'>, page: Document) {
  const selection = new Set<string>()
  /** Phones show checkboxes only in this mode. */
  let isSelecting = false

  const isSelected = (itemId: string) => selection.has(itemId)

  const checkbox = (itemId: string): Markup =>
    html`<input type="checkbox" ${attributes({
      id: `label-${itemId}`,
      'data-label-item': itemId,
      'aria-label': t('labels.selectItem'),
      checked: isSelected(itemId),
    })}>`

  const headerCheckbox = (): Markup =>
    html`<input type="checkbox" id="label-all" data-label-all aria-label="${t('labels.selectAll')}">`

  function toolbar(): Buttons {
    const count = selection.size
    return [
      client.can('stock.write') && ghost(t('labels.generate'), 'labels-generate', { icon: 'barcode' }),
      ghost(count ? t('labels.printCount', { count }) : t('labels.print'), 'labels-print', { icon: 'print' }),
    ]
  }

  const selectionBar = (): Markup | false =>
    isSelecting &&
    html`<div class="selection-bar">${iconButton('close', t('lists.cancelSelection'), 'labels-cancel')}<span role="status">${t('lists.selected', { count: selection.size })}</span>${textButton(t('labels.print'), 'labels-print')}</div>`

  /** Classes for the whole page. With `:has`, styles would be recalculated for all rows whenever one is redrawn. */
  const pageClasses = () => classes(isSelecting && 'is-selecting', selection.size > 0 && 'has-ticked')

  function toggleItem({ dataset, checked }: HTMLInputElement): void {
    const { labelItem = '' } = dataset
    if (checked) selection.add(labelItem)
    else selection.delete(labelItem)
    client.render()
  }

  function toggleAll({ checked }: HTMLInputElement): void {
    for (const box of page.querySelectorAll<HTMLInputElement>('.items [data-label-item]')) {
      box.checked = checked
      if (checked) selection.add(box.dataset.labelItem ?? '')
      else selection.delete(box.dataset.labelItem ?? '')
    }
    client.render()
  }

  function startSelection(): void {
    isSelecting = true
    // Closes the menu that this was chosen from.
    page.querySelector<HTMLElement>('.more-open [data-action="page-more"]')?.click()
    client.render()
  }

  function cancelSelection(): void {
    isSelecting = false
    selection.clear()
    // Redrawing keeps what users changed in fields, so the boxes have to be cleared here.
    for (const box of page.querySelectorAll<HTMLInputElement>('[data-label-item], [data-label-all]'))
      box.checked = false
    client.render()
  }

  const change: FieldListener[] = [
    { in: 'page:catalog', on: '[data-label-item]', run: toggleItem },
    { in: 'page:catalog', on: '[data-label-all]', run: toggleAll },
  ]
  return {
    list: { isSelected, checkbox, headerCheckbox, toolbar, selectionBar, pageClasses },
    selection,
    startSelection,
    cancelSelection,
    change,
  }
}

/** The parts that the catalogue shows. */
export type LabelSelection = ReturnType<typeof createLabelSelection>['list']
