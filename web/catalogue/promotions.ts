/*
 * Lists the shop's promotions with their offer, targets, schedule and status, and edits one in a
 * sheet. `editPromotion` draws the form from the stored promotion or from defaults, and its `save`
 * goes the other way: form to `entry`, a check, then `promotionRecord` and `saveEntity`. While the
 * sheet is open the ticks live only in the form, so the item search must read them before it
 * redraws the chips. The list and the message after saving share `scheduleText`, so both word a
 * schedule alike.
 */
import { itemSearchText } from '../../shared/catalogue/item-text.ts'
import {
  type PromotionProblem,
  parseTags,
  promotionProblem,
  promotionRecord,
  promotionStatus,
  promotionTargetNames,
  tagsInUse,
  WEEK,
} from '../../shared/catalogue/promotion-form.ts'
import { promotionLabel } from '../../shared/catalogue/promotions.ts'
import { DAY_MS } from '../../shared/core/time.ts'
import { findById, isActive } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { PROMOTION_TYPES, type Promotion, type PromotionType } from '../../shared/schemas/promotions.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { DAY_MONTH_YEAR, formatDate, t } from '../i18n.ts'
import { deleteButton, saveEntity } from '../shell/entities.ts'
import { FieldError } from '../shell/form-check.ts'
import { field, fieldGroup, tickChips } from '../ui/fields.ts'
import { checkedValues, formText, formValues } from '../ui/forms.ts'
import { type Content, fill, html, joinFacts, type Markup } from '../ui/html.ts'
import { empty, notice, searchBox, tag } from '../ui/states.ts'
import { type ListColumn, table } from '../ui/tables.ts'
import { editButton } from './entity-table.ts'

/** Promotions, such as happy hours, that the till applies by itself. */

/** The others are found by the search. */
const MAX_SHOWN_ITEMS = 40
/** A Sunday, to format the names of weekdays. */
const SUNDAY = Date.UTC(2026, 2, 1, 4)

/**
 * The field at which each problem is reported. The type asks for an entry per problem, so a new
 * one doesn't compile until it has a field. A missing target may concern categories, items or
 * tags, but is shown at the tags.
 */
const PROBLEM_FIELD: Readonly<Record<PromotionProblem, string>> = {
  'promo.daysRequired': 'days',
  'promo.valueInvalid': 'value',
  'error.PROMOTION_TARGET_REQUIRED': 'tags',
}

type PromotionsClient = Pick<Client, 'state' | 'page' | 'money' | 'now' | 'uid' | 'command' | 'roleId' | OpensSheets>

/**
 * Counts from Sunday as 0, so 3 is formatted as the Wednesday after that date.
 */
const dayName = (day: number): string => formatDate(SUNDAY + day * DAY_MS, { weekday: 'short' })

export function createPromotionsUI(client: PromotionsClient) {
  // ---------- the list ----------

  function scheduleText({ days, startTime = '', endTime = '', startDate, endDate }: Promotion): string {
    // No list and a full list mean the same. Otherwise the names follow the order of `WEEK`,
    // whatever order the days were stored in.
    const daysText =
      !days || days.length === WEEK.length
        ? t('promo.everyDay')
        : WEEK.filter((day) => days.includes(day))
            .map(dayName)
            .join(' ')
    // Equal times stand for the whole day, and two missing times are equal too. 17:00 and 19:00
    // give `17:00–19:00`, while 17:00 twice gives the text for all day.
    const hours = startTime === endTime ? t('promo.allDay') : `${startTime}–${endTime}`
    // An open end shows as `…`, so a season with only a start reads as its date, a dash and `…`.
    const [from, to] = [startDate, endDate].map((day) => (day ? formatDate(day, DAY_MONTH_YEAR) : '…'))
    // A season of a single day shows its date once, and without dates this part is left out.
    const season = startDate || endDate ? ` · ${from === to ? from : `${from} – ${to}`}` : ''
    return `${daysText} · ${hours}${season}`
  }

  function statusTag(promotion: Promotion): Markup {
    const status = promotionStatus(client.state, promotion, client.now(), client.page.activeStore)
    // A scheduled promotion gets no colour of its own.
    const colour = { off: 'orange', live: 'green', scheduled: undefined } as const
    return tag(t(`promo.status.${status}`), colour[status])
  }

  function promotionTable(): Markup {
    const { state, money, page } = client
    // An empty query is contained in any text, so it keeps all rows.
    const query = page.search.trim().toLowerCase()
    // The target names are worked out once per row, for both the search and the column. A
    // promotion is therefore also found by the name of what it applies to.
    const rows = (state.promotions ?? [])
      .map((promotion) => ({ promotion, targets: promotionTargetNames(state, promotion).join(', ') }))
      .filter(({ promotion, targets }) => `${promotion.name} ${targets}`.toLowerCase().includes(query))
    // For the type `price` the value is the new price itself and not a reduction, so it needs its
    // own wording.
    const offerText = (row: Promotion) =>
      row.type === 'price' ? t('promo.priceAt', { price: money(row.value) }) : promotionLabel(row, money)
    const columns: readonly ListColumn<(typeof rows)[number]>[] = [
      {
        label: t('common.name'),
        card: 'title',
        cell: ({ promotion }) => promotion.name,
        initials: ({ promotion }) => promotion.name,
      },
      { label: t('promo.offer'), named: true, cell: ({ promotion }) => offerText(promotion) },
      { label: t('promo.targets'), named: true, cell: ({ targets }) => targets },
      { label: t('promo.when'), named: true, cell: ({ promotion }) => scheduleText(promotion) },
      { label: t('common.status'), cell: ({ promotion }) => statusTag(promotion) },
      { label: '', card: 'action', cell: ({ promotion }) => editButton('promotions', promotion.id) },
    ]
    // Tells a search without results from a shop without promotions, which gets a hint on how to
    // begin.
    const emptyMessage = query
      ? empty(t('list.noResults'), '')
      : empty(t('promo.emptyTitle'), t('promo.emptyHint'), { icon: 'percent' })
    return html`<div class="stack">${notice(t('promo.hint'))}${rows.length ? table(columns, rows) : emptyMessage}</div>`
  }

  // ---------- the form ----------

  /** Ticked items are always shown, whatever is searched. */
  function itemChips(ticked: readonly string[], search = ''): Markup {
    const query = search.trim().toLowerCase()
    const byName = (a: Item, b: Item) => a.name.localeCompare(b.name)
    // Deleted items get no chip, even if the promotion still names them, so their ids are not
    // among those read from the form.
    const items = client.state.items.filter((item) => !item.deleted)
    const tickedItems = items.filter(({ id }) => ticked.includes(id)).sort(byName)
    const matchingItems = items
      .filter((item) => !ticked.includes(item.id) && itemSearchText(item).includes(query))
      .sort(byName)
    // The limit counts only the unticked matches: with 3 ticked items and 60 matches, 43 chips
    // appear. Cutting off ticked ones would lose them on saving, as only boxes on the page are
    // read.
    const options = [...tickedItems, ...matchingItems.slice(0, MAX_SHOWN_ITEMS)]
    if (!options.length) return html`<p class="muted">${t(query ? 'list.noResults' : 'list.emptyDefault')}</p>`
    return tickChips({ label: t('promo.items'), name: 'itemIds', options, ticked })
  }

  function targetFields({ categoryIds = [], itemIds = [], tags = [] }: Partial<Promotion>): Content {
    const { categories, items } = client.state
    // Offers the tags already in use as help, since a tag is typed freely and has to match those
    // of the items.
    const usedTags = tagsInUse(client.state).join(', ')
    const help = usedTags ? t('promo.tagsKnown', { tags: usedTags }) : t('promo.tagsHelp')
    return [
      categories.length > 0 && html`<h3>${t('schema.categories')}</h3>`,
      categories.length > 0 &&
        tickChips({ label: t('schema.categories'), name: 'categoryIds', options: categories, ticked: categoryIds }),
      html`<h3>${t('promo.items')}</h3>`,
      items.length > MAX_SHOWN_ITEMS && searchBox('', t('common.search'), 'promotion-items'),
      html`<div data-promotion-items>${itemChips(itemIds)}</div>`,
      field('tags', t('promo.tags'), tags.join(', '), 'text', { full: true, help }),
    ]
  }

  function scheduleFields(promotion: Partial<Promotion>): Content {
    // A new promotion opens with these hours and, as it has no `days`, with the whole week ticked.
    const { days, startTime = '17:00', endTime = '19:00', startDate, endDate } = promotion
    const options = WEEK.map((day) => ({ id: day, name: dayName(day) }))
    return [
      tickChips({ label: t('promo.days'), name: 'days', options, ticked: days ?? WEEK }),
      field('startTime', t('promo.startTime'), startTime, 'time', { required: true }),
      field('endTime', t('promo.endTime'), endTime, 'time', { required: true, help: t('promo.timeHelp') }),
      field('startDate', t('promo.startDate'), startDate, 'date'),
      field('endDate', t('promo.endDate'), endDate, 'date'),
    ]
  }

  const valueHelp = (type: string) => t(type === 'price' ? 'promo.priceHelp' : 'promo.valueHelp')

  // The help was drawn for the type at opening. This keeps it in step when another type is
  // selected, without redrawing the form and losing what was typed.
  function updateValueHelp({ form, value }: HTMLInputElement): void {
    const help = form?.querySelector('#field-value-help')
    if (help) help.textContent = valueHelp(value)
  }

  const openStores = () => client.state.stores.filter(isActive)

  function editPromotion(id?: string): void {
    // Without an id, or with one that isn't found, the sheet adds a promotion instead of editing.
    const stored = findById(client.state.promotions, id)
    const promotion: Partial<Promotion> = stored ?? {}
    // Drawn once per opening and not in `save`, so a second try after a failed save uses the same
    // id and can't create another promotion.
    const newId = client.uid()
    const stores = openStores()
    // With one open store there is nothing to choose, so the group is left out and `offeredStores`
    // is empty as well.
    const storeOptions = stores.length > 1 ? stores : []
    const types = PROMOTION_TYPES.map((type) => ({ id: type, name: t(`promo.type.${type}`) }))
    const { name, type = 'percent', value = '', storeIds = [], active } = promotion

    const body = [
      field('name', t('common.name'), name, 'text', {
        required: true,
        full: true,
        placeholder: t('promo.namePlaceholder'),
      }),
      field('type', t('common.type'), type, 'select', { options: types }),
      field('value', t('common.value'), value, 'number', {
        required: true,
        min: 0,
        step: 0.01,
        help: valueHelp(type),
      }),
      fieldGroup(t('promo.targets'), targetFields(promotion)),
      fieldGroup(t('promo.when'), scheduleFields(promotion)),
      storeOptions.length > 0 &&
        fieldGroup(
          t('promo.stores'),
          tickChips({ label: t('promo.stores'), name: 'storeIds', options: storeOptions, ticked: storeIds }),
          { help: t('promo.storesHelp') },
        ),
      field('active', t('common.active'), active !== false, 'checkbox'),
      stored && deleteButton('promotions', stored.id),
    ]

    async function save(form: HTMLFormElement): Promise<void> {
      const text = (name: string) => formText(form, name)
      // Form values are text, so numbers are converted here; an empty value becomes 0. Days are
      // sorted as text by `sort`, which is the right order for single digits.
      const entry = {
        name: text('name'),
        type: text('type') as PromotionType,
        value: Number(text('value')),
        categoryIds: checkedValues(form, 'categoryIds'),
        itemIds: checkedValues(form, 'itemIds'),
        tags: parseTags(text('tags')),
        days: checkedValues(form, 'days').map(Number).sort(),
        startTime: text('startTime'),
        endTime: text('endTime'),
        startDate: text('startDate'),
        endDate: text('endDate'),
        storeIds: checkedValues(form, 'storeIds'),
        active: formValues(form).active === true,
      }
      // Checked before anything is sent. The error ends `save` here and carries the field's name
      // along with the message.
      const problem = promotionProblem(entry)
      if (problem) throw new FieldError(PROBLEM_FIELD[problem], t(problem))
      // A closed store has no box, so its absence from `storeIds` doesn't mean that someone
      // unticked it. `promotionRecord` gets the offered ids too, along with the stored promotion.
      const offeredStores = storeOptions.map((store) => store.id)
      const record = promotionRecord(stored, entry, { id: stored?.id ?? newId, offeredStores })
      // A failed save throws here, so the sheet isn't finished and no success is reported.
      await saveEntity(client, 'promotions', stored, { ...record })
      // Shows the schedule: a new promotion starts with the hours of a happy hour, which may have been overlooked.
      finishSheet(client, joinFacts([t('promo.saved'), entry.active && scheduleText(record)]))
    }
    // The search box runs on each input and the type on change. The selectors rely on the ids of
    // the fields drawn above.
    client.showModal(`${t(stored ? 'common.edit' : 'common.add')} · ${t('promo.label')}`, body, save, {
      name: 'edit-promotions',
      wide: true,
      input: [{ on: '#promotion-items', run: searchItems }],
      change: [{ on: '#field-type', run: updateValueHelp }],
    })
  }

  function searchItems(box: HTMLInputElement): void {
    const container = box.form?.querySelector('[data-promotion-items]')
    // The ticks are read before `fill` replaces the boxes, and `itemChips` draws them again first.
    // An item ticked under one search thus stays ticked under the next.
    if (box.form && container) fill(container, itemChips(checkedValues(box.form, 'itemIds'), box.value))
  }

  return { table: promotionTable, editPromotion }
}
