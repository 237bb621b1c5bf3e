import type { GroupCells } from '../../shared/catalogue/group-cards.ts'
import { groupUsers } from '../../shared/catalogue/modifiers.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { ModifierGroup, ModifierOption } from '../../shared/schemas/modifiers.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { facet, SHOWN_WHEN_FOLDED } from '../ui/facet.ts'
import { type Content, fill, html, type Markup } from '../ui/html.ts'
import { textButton } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import {
  addButton,
  append,
  cellText,
  numberCell,
  rowList,
  rowOfFields,
  rowsIn,
  rowTools,
  selectCell,
  textCell,
} from './edit-rows.ts'
import { priceCells, readPriceCells } from './item-rows-section.ts'

/** The choices that several items share: milk, doneness, sides. A card each, edited where they are used. */

const MAX_NAME = 80
const MOST = 100

export function createOptionGroups(client: Pick<Client, 'state' | 'uid'>) {
  const groups = () => client.state.modifierGroups ?? []

  const optionRow = (option?: ModifierOption): Markup =>
    rowOfFields({ id: option?.id ?? client.uid() }, [priceCells(option ?? {}), rowTools()])

  function groupCard(itemId: string, group?: ModifierGroup): Markup {
    const { id = client.uid(), name, selection = 'multiple', min = 0, max = 0, options = [] } = group ?? {}
    const single = selection === 'single'
    const others = group ? groupUsers(client.state, id).items.filter((item) => item.id !== itemId).length : 0
    const kinds = (['multiple', 'single'] as const).map((kind) => ({ id: kind, name: t(`group.${kind}`) }))
    return rowOfFields({ id, className: 'group-card' }, [
      html`<div class="group-rule">${[
        textCell({
          col: 'name',
          label: t('group.name'),
          value: name,
          attrs: { maxlength: MAX_NAME, ...SHOWN_WHEN_FOLDED },
        }),
        selectCell({ col: 'kind', label: t('group.selection'), value: selection }, kinds),
        numberCell({ col: 'min', label: t('group.min'), value: min, min: 0, max: MOST }),
        numberCell({
          col: 'max',
          label: t('group.max'),
          value: single ? 1 : max,
          min: 0,
          max: MOST,
          attrs: { readonly: single },
        }),
        rowTools({ remove: t('group.detach') }),
      ]}</div>`,
      others > 0 && html`<p class="group-users">${t('group.sharedWith', { count: others })}</p>`,
      rowList('options', options.length ? options.map(optionRow) : optionRow()),
      addButton('options', t('group.addOption')),
    ])
  }

  /** Those that the item doesn't have yet. */
  function attachOptions(attached: readonly string[]): Markup {
    const free = groups().filter(({ id }) => !attached.includes(id))
    return html`<option value="">${t('item.groupAttach')}</option>${free.map(
      ({ id, name, options }) => html`<option value="${id}">${name} (${options.length})</option>`,
    )}`
  }

  function inheritedNote({ categoryId }: Partial<Item>): Content {
    const ids = findById(client.state.categories, categoryId)?.modifierGroupIds ?? []
    const names = ids.flatMap((id) => findById(groups(), id)?.name ?? [])
    return names.length > 0 && notice(t('item.groupsInherited', { names: names.join(', ') }))
  }

  function groupsFacet(item: Partial<Item> & { id: string }): Markup {
    const attached = (item.modifierGroupIds ?? []).flatMap((id) => findById(groups(), id) ?? [])
    const ids = attached.map(({ id }) => id)
    const cards = attached.map((group) => groupCard(item.id, group))
    const hidden = groups().length === attached.length && html`hidden`
    return facet({ title: t('item.groups'), help: t('item.groupsHelp') }, [
      rowList('groups', cards, true),
      inheritedNote(item),
      html`<div class="attach" data-item="${item.id}"><span class="attach-known" ${hidden}><label class="cell"><select aria-label="${t('item.groupAttach')}">${attachOptions(ids)}</select></label>${textButton(
        t('item.groupAttachButton'),
        'group-attach',
      )}</span>${addButton('groups', t('item.groupNew'))}</div>`,
    ])
  }

  function attach(within: HTMLElement): void {
    const place = within.closest<HTMLElement>('.attach')
    const group = findById(groups(), place?.querySelector('select')?.value)
    const list = place?.closest('.facet')?.querySelector('[data-rows="groups"]')
    if (group && list) append(list, groupCard(place?.dataset.item ?? '', group))
  }

  /** A group that left the item can come back. */
  function syncAttach(changed: HTMLElement): void {
    const section = changed.closest('.facet')
    const place = section?.querySelector<HTMLElement>('.attach-known')
    const select = place?.querySelector('select')
    if (!section || !place || !select) return
    const attached = rowsIn(section, 'groups').map(({ dataset }) => dataset.row ?? '')
    fill(select, attachOptions(attached))
    place.hidden = select.options.length === 1
  }

  /** One choice at most: the limit says so, and comes back with the other kind. */
  function syncRule(select: HTMLInputElement): void {
    const max = select.closest('.group-rule')?.querySelector<HTMLInputElement>('[data-col="max"]')
    if (!max) return
    const single = select.value === 'single'
    if (single && !max.readOnly) max.dataset.before = max.value
    max.value = single ? '1' : (max.dataset.before ?? '0')
    max.readOnly = single
  }

  const readGroup = (card: HTMLElement): GroupCells => ({
    id: card.dataset.row ?? '',
    name: cellText(card, 'name'),
    selection: cellText(card, 'kind'),
    min: cellText(card, 'min'),
    max: cellText(card, 'max'),
    options: rowsIn(card, 'options').map(readPriceCells),
  })

  return {
    groupsFacet,
    blank: { options: () => optionRow(), groups: () => groupCard('') },
    readGroups(form: HTMLElement) {
      // Who chose one in the list means it, whether the button beside it was pressed or not.
      const chosen = form.querySelector<HTMLElement>('.attach select')
      if (chosen) attach(chosen)
      return rowsIn(form, 'groups').map(readGroup)
    },
    attach,
    syncAttach,
    syncRule,
  }
}
