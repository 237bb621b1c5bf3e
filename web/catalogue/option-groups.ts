/*
 * Draws the option groups of one item as editable cards, lets the user attach shared groups or
 * start new ones, and reads the cards back. `groupsFacet` builds the section from `client.state`;
 * from then on the page holds the edits, so `updateAttachOptions`, `syncRule` and `readGroups`
 * work on its elements and write nothing to the state. The `data-row` of a card carries the
 * group's id from drawing to reading. `readGroups` returns the raw cells and leaves checking and
 * saving to its caller.
 */
import { type GroupCells, MAX_GROUP_PICKS } from '../../shared/catalogue/group-cards.ts'
import { exampleIfAmbiguous, groupUsers } from '../../shared/catalogue/modifiers.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import type { ModifierGroup, ModifierOption } from '../../shared/schemas/modifiers.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { facet, SHOWN_WHEN_FOLDED } from '../ui/facet.ts'
import { type Content, fill, html, joinFacts, type Markup } from '../ui/html.ts'
import { textButton } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import {
  appendRow,
  cellText,
  fieldRow,
  findRows,
  newRowButton,
  numberCell,
  rowList,
  rowTools,
  selectCell,
  textCell,
} from './edit-rows.ts'
import { commonCells, readCommonCells } from './item-rows-section.ts'

/** Option groups in the item form, such as milk or sides: one card per group. Several items can share a group. */

const MAX_NAME_LENGTH = 80

export function createOptionGroups(client: Pick<Client, 'state' | 'uid'>) {
  const groups = () => client.state.modifierGroups ?? []

  // An existing option keeps its id, which is how an edited row is matched to it again. A row
  // without an option gets a fresh id at once, before anything is saved.
  const optionRow = (option?: ModifierOption): Markup =>
    fieldRow({ id: option?.id ?? client.uid() }, [commonCells(option ?? {}), rowTools()])

  // Without `group` this is a blank card: the defaults apply, a new id is drawn, and it starts
  // with one empty option row.
  function groupCard(itemId: string, group?: ModifierGroup): Markup {
    const { id = client.uid(), name, selection = 'multiple', min = 0, max = 0, options = [] } = group ?? {}
    const isSingle = selection === 'single'
    // Leaves out the item being edited, so the note counts the others that an edit would also
    // change. A group used by three items, this one among them, shows 2. A new group has no users
    // yet.
    const otherItemCount = group ? groupUsers(client.state, id).items.filter((item) => item.id !== itemId).length : 0
    const kinds = (['multiple', 'single'] as const).map((kind) => ({ id: kind, name: t(`group.${kind}`) }))
    return fieldRow({ id, className: 'group-card' }, [
      html`<div class="group-rule">${[
        textCell({
          col: 'name',
          label: t('group.name'),
          value: name,
          attrs: { maxlength: MAX_NAME_LENGTH, ...SHOWN_WHEN_FOLDED },
        }),
        selectCell({ col: 'kind', label: t('group.selection'), value: selection }, kinds),
        numberCell({ col: 'min', label: t('group.min'), value: min, min: 0, max: MAX_GROUP_PICKS }),
        numberCell({
          col: 'max',
          label: t('group.max'),
          value: isSingle ? 1 : max,
          min: 0,
          max: MAX_GROUP_PICKS,
          attrs: { readonly: isSingle },
        }),
        rowTools({ removeLabel: t('group.detach') }),
      ]}</div>`,
      otherItemCount > 0 && html`<p class="group-users">${t('group.sharedWith', { count: otherItemCount })}</p>`,
      rowList('options', options.length ? options.map(optionRow) : optionRow()),
      newRowButton('options', t('group.addOption')),
    ])
  }

  /** Groups that the item doesn't have yet. */
  function attachOptions(attached: readonly string[]): Markup {
    // Goes by the ids passed in, not by the stored item, so that cards added or removed since the
    // form opened count too.
    const available = groups().filter(({ id }) => !attached.includes(id))
    return html`<option value="">${t('item.groupAttach')}</option>${available.map(
      (group) =>
        html`<option value="${group.id}">${joinFacts([`${group.name} (${group.options.length})`, exampleIfAmbiguous(client.state, group)])}</option>`,
    )}`
  }

  // Names the groups that come from the category. They are shown as a note and not as cards, so
  // `readGroups` doesn't return them as the item's own. Ids without a group are skipped, and
  // without names there is no note.
  function inheritedNote({ categoryId }: Partial<Item>): Content {
    const ids = findById(client.state.categories, categoryId)?.modifierGroupIds ?? []
    const names = ids.flatMap((id) => findById(groups(), id)?.name ?? [])
    return names.length > 0 && notice(t('item.groupsInherited', { names: names.join(', ') }))
  }

  function groupsFacet(item: Partial<Item> & { id: string }): Markup {
    // Keeps the order of the item's ids and drops those whose group no longer exists.
    const attached = (item.modifierGroupIds ?? []).flatMap((id) => findById(groups(), id) ?? [])
    const ids = attached.map(({ id }) => id)
    const cards = attached.map((group) => groupCard(item.id, group))
    // With each group attached, only the prompt would be left in the list, so the picker starts
    // hidden. The button for a new group stays outside the hidden part.
    const hidden = groups().length === attached.length && html`hidden`
    return facet({ title: t('item.groups'), help: t('item.groupsHelp') }, [
      rowList('groups', cards, true),
      inheritedNote(item),
      html`<div class="attach" data-item="${item.id}"><span class="attach-known" ${hidden}><label class="cell"><select aria-label="${t('item.groupAttach')}">${attachOptions(ids)}</select></label>${textButton(
        t('item.groupAttachButton'),
        'group-attach',
      )}</span>${newRowButton('groups', t('item.groupNew'))}</div>`,
    ])
  }

  // Takes any element inside `.attach`, which lets `readGroups` pass the select instead of the
  // button. Adds nothing unless the selected value is the id of a known group.
  function attachGroup(button: HTMLElement): void {
    const container = button.closest<HTMLElement>('.attach')
    const group = findById(groups(), container?.querySelector('select')?.value)
    const list = container?.closest('.facet')?.querySelector('[data-rows="groups"]')
    if (group && list) appendRow(list, groupCard(container?.dataset.item ?? '', group))
  }

  /** Offers removed groups again. */
  function updateAttachOptions(element: HTMLElement): void {
    const section = element.closest('.facet')
    const container = section?.querySelector<HTMLElement>('.attach-known')
    const select = container?.querySelector('select')
    if (!section || !container || !select) return
    // Reads the cards on the page, because a removal isn't in the state before saving.
    const attached = findRows(section, 'groups').map(({ dataset }) => dataset.row ?? '')
    fill(select, attachOptions(attached))
    // One option means that only the prompt is left.
    container.hidden = select.options.length === 1
  }

  /** A single choice locks the maximum at 1. The previous maximum returns with the other kind. */
  function syncRule(select: HTMLInputElement): void {
    const max = select.closest('.group-rule')?.querySelector<HTMLInputElement>('[data-col="max"]')
    if (!max) return
    const isSingle = select.value === 'single'
    // Remembers the maximum only while it can still be edited; otherwise a repeated call would
    // store the forced 1. With 3 typed, single stores 3 and shows 1, and multiple brings back 3. A
    // card drawn as single has nothing stored and goes to 0.
    if (isSingle && !max.readOnly) max.dataset.before = max.value
    max.value = isSingle ? '1' : (max.dataset.before ?? '0')
    max.readOnly = isSingle
  }

  const readGroup = (card: HTMLElement): GroupCells => ({
    id: card.dataset.row ?? '',
    name: cellText(card, 'name'),
    selection: cellText(card, 'kind'),
    min: cellText(card, 'min'),
    max: cellText(card, 'max'),
    options: findRows(card, 'options').map(readCommonCells),
  })

  // The blank rows are made anew on each call, so no two share an id. The empty item id has no
  // effect there, as it is used only to count users of an existing group.
  return {
    groupsFacet,
    blank: { options: () => optionRow(), groups: () => groupCard('') },
    // Changes the form as well as reading it: the pending group must get its card before the rows
    // are collected, or it would be missing from the result.
    readGroups(form: HTMLElement) {
      // Also attaches a group that is selected, but whose button wasn't pressed.
      const select = form.querySelector<HTMLElement>('.attach select')
      if (select) attachGroup(select)
      return findRows(form, 'groups').map(readGroup)
    },
    attachGroup,
    updateAttachOptions,
    syncRule,
  }
}
