/*
 * Builds the kitchen's part of the item form and reads it back when the item is saved. The
 * category's stations are shown as the inherited choice and are refreshed through syncCategory
 * when another category is picked. Saving compares the form with the stored item and writes just
 * the differences into the shared `fields` object. An own route can be absent, which means
 * inherited, or an empty list, which means no station; the two must stay distinct.
 */
import { findById, isActive, type PlainObject } from '../../../shared/core/validate.ts'
import { ownRoute } from '../../../shared/plugins/production/routes.ts'
import { orderedStations, resolveRoute } from '../../../shared/plugins/production/routing.ts'
import { ALLERGENS, DIETS } from '../../../shared/schemas/allergens.ts'
import type { Item } from '../../../shared/schemas/items.ts'
import type { ItemPart } from '../../catalogue/item-form.ts'
import {
  allergenSectionHtml,
  readAllergenSection,
  readStationSection,
  showInheritedStations,
  stationSectionHtml,
} from '../../catalogue/kitchen-section.ts'
import type { Client } from '../../client/client.ts'
import { t, tIf } from '../../i18n.ts'
import { allergenName, stationName } from '../../kitchen/slip-words.ts'
import { type Content, html, joinFacts } from '../../ui/html.ts'
import { anywhere } from './settings-row.ts'

/** The kitchen's part of the item form: stations, allergens and diets. */

const isSameList = (a: readonly string[], b: readonly string[]) => a.join() === b.join()

/**
 * Compares in order, so the same ids in another order count as a change.
 */
export function createItemStations(client: Pick<Client, 'state'>): ItemPart {
  /** Names the stations that items get from the category. */
  function inheritLabel(categoryId: string | null | undefined): string {
    const { state } = client
    const route = ownRoute(findById(state.categories, categoryId))
    const names = resolveRoute(state, route).map((id) => stationName(state, id))
    // An empty list of names joins to '', so the text for items that go to no station takes its
    // place.
    return t('plugin.production.item.inherit', { stations: names.join(', ') || t('plugin.production.item.direct') })
  }

  function itemSection(item: Item | undefined): Content {
    const { state } = client
    // Without this section the form has no stations to read, and applyItem must then leave the
    // stored route alone.
    if (!anywhere(state)) return false
    const route = ownRoute(item)
    // A station that is switched off keeps its items for when it opens again.
    const offered = orderedStations(state).filter((station) => isActive(station) || route?.includes(station.id))
    const stations = stationSectionHtml({
      title: t('plugin.production.item.title'),
      help: t('plugin.production.item.help'),
      inheritLabel: inheritLabel(item?.categoryId),
      stations: offered.map((station) => ({
        id: station.id,
        name: joinFacts([stationName(state, station.id), !isActive(station) && t('roles.inactive')]),
      })),
      value: route,
    })
    const allergens = allergenSectionHtml({
      title: t('items.allergens.title'),
      help: t('items.allergens.help'),
      dietTitle: t('items.diet.title'),
      allergens: ALLERGENS.map((id) => ({ id, name: allergenName(id) })),
      diets: DIETS.map((id) => ({ id, name: tIf(`diet.${id}`) ?? id })),
      value: { allergens: item?.allergens, diet: item?.diet },
    })
    return html`${stations}${allergens}`
  }

  /** Adds the stations, allergens and diets to `fields` that have changed. */
  function applyItem(form: HTMLFormElement, fields: PlainObject, item: Item | undefined): void {
    const tags = readAllergenSection(form)
    // A new item has no stored lists; comparing with an empty one keeps untouched fields out of
    // the command.
    if (tags && !isSameList(tags.allergens, item?.allergens ?? [])) fields.allergens = tags.allergens
    if (tags && !isSameList(tags.diet, item?.diet ?? [])) fields.diet = tags.diet
    const chosen = readStationSection(form)
    const stored = ownRoute(item)
    // `undefined` means that there is nothing to read. Two lists are compared by content;
    // otherwise one side is no list, and identity tells whether inheriting was switched on or off.
    // An empty list is truthy, so [] against a missing route counts as a change.
    if (chosen === undefined || (chosen && stored ? isSameList(chosen, stored) : chosen === stored)) return
    const production = chosen && { stationIds: chosen }
    // Starts from what is already in `fields.ext`, or else from the stored item, so that the other
    // entries of `ext` survive.
    fields.ext = { ...((fields.ext ?? item?.ext) as PlainObject | undefined), production }
  }

  const syncCategory = (form: HTMLFormElement, categoryId: string) =>
    showInheritedStations(form, inheritLabel(categoryId))

  return { itemSection, syncCategory, applyItem }
}
