import type { Client } from '../client/client.ts'
import type { FieldListener } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { attributes, classes, html, type Markup } from '../ui/html.ts'
import { type Buttons, ghost, iconButton, textButton } from '../ui/kit.ts'

/** Items of the catalogue that are ticked for labels, for as long as the client runs. */

export function createLabelSelection(client: Pick<Client, 'render'>, page: Document) {
  const selection = new Set<string>()
  /** A phone shows its ticks only while somebody chooses. */
  let selecting = false

  const has = (itemId: string) => selection.has(itemId)

  const checkbox = (itemId: string): Markup =>
    html`<input type="checkbox" ${attributes({
      id: `label-${itemId}`,
      'data-label-item': itemId,
      'aria-label': t('labels.selectItem'),
      checked: has(itemId),
    })}>`

  const headerCheckbox = (): Markup =>
    html`<input type="checkbox" id="label-all" data-label-all aria-label="${t('labels.selectAll')}">`

  function toolbar(): Buttons {
    const count = selection.size
    return [
      ghost(t('labels.generate'), 'labels-generate', { icon: 'barcode' }),
      ghost(count ? t('labels.printCount', { count }) : t('labels.print'), 'labels-print', { icon: 'print' }),
    ]
  }

  const selectionBar = (): Markup | false =>
    selecting &&
    html`<div class="selection-bar">${iconButton('close', t('lists.cancelSelection'), 'labels-cancel')}<span role="status">${t('lists.selected', { count: selection.size })}</span>${textButton(t('labels.print'), 'labels-print')}</div>`

  /** Classes of the page. Styles that ask its rows (`:has`) would be worked out for all of it with each row drawn anew. */
  const marks = () => classes(selecting && 'is-selecting', selection.size > 0 && 'has-ticked')

  function tick({ dataset, checked }: HTMLInputElement): void {
    const { labelItem = '' } = dataset
    if (checked) selection.add(labelItem)
    else selection.delete(labelItem)
    client.render()
  }

  function tickAll({ checked }: HTMLInputElement): void {
    for (const box of page.querySelectorAll<HTMLInputElement>('.items [data-label-item]')) {
      box.checked = checked
      if (checked) selection.add(box.dataset.labelItem ?? '')
      else selection.delete(box.dataset.labelItem ?? '')
    }
    client.render()
  }

  function start(): void {
    selecting = true
    // The menu that this was chosen from makes room for the list.
    page.querySelector<HTMLElement>('.more-open [data-action="page-more"]')?.click()
    client.render()
  }

  function cancel(): void {
    selecting = false
    selection.clear()
    // What was ticked by hand would otherwise be kept as typed.
    for (const box of page.querySelectorAll<HTMLInputElement>('[data-label-item], [data-label-all]'))
      box.checked = false
    client.render()
  }

  const change: FieldListener[] = [
    { in: 'page:catalog', on: '[data-label-item]', run: tick },
    { in: 'page:catalog', on: '[data-label-all]', run: tickAll },
  ]
  return {
    list: { has, checkbox, headerCheckbox, toolbar, selectionBar, marks },
    selection,
    start,
    cancel,
    change,
  }
}

/** What the catalogue shows of it. */
export type LabelTicks = ReturnType<typeof createLabelSelection>['list']
