import { itemText } from '../../shared/catalogue/item-text.ts'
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
import { formatDate, t } from '../i18n.ts'
import { deleteButton, saveEntity } from '../shell/entities.ts'
import { FieldError } from '../shell/form-check.ts'
import { field, fieldGroup, tickChips } from '../ui/fields.ts'
import { checkedValues, formText, formValues } from '../ui/forms.ts'
import { type Content, fill, html, joinFacts, type Markup } from '../ui/html.ts'
import { empty, notice, searchBox, tag } from '../ui/states.ts'
import { type ListColumn, table } from '../ui/tables.ts'
import { editButton } from './entity-table.ts'

/** Happy hours, morning prices: what the till takes off by itself, when and of what. */

/** More than these are found by their name. */
const ITEMS_IN_SIGHT = 40
/** A Sunday: the days of the week count from it. */
const SUNDAY = Date.UTC(2026, 2, 1, 4)

const PROBLEM_FIELD: Readonly<Record<PromotionProblem, string>> = {
  'promo.daysRequired': 'days',
  'promo.valueInvalid': 'value',
  'error.PROMOTION_TARGET_REQUIRED': 'tags',
}

type PromotionsClient = Pick<Client, 'state' | 'page' | 'money' | 'now' | 'uid' | 'command' | 'roleId' | OpensSheets>

const DATE = { day: 'numeric', month: 'short', year: 'numeric' } as const
const dayName = (day: number): string => formatDate(SUNDAY + day * DAY_MS, { weekday: 'short' })

export function createPromotionsUI(client: PromotionsClient) {
  // ---------- the list ----------

  function whenText({ days, startTime = '', endTime = '', startDate, endDate }: Promotion): string {
    const daysText =
      !days || days.length === WEEK.length
        ? t('promo.everyDay')
        : WEEK.filter((day) => days.includes(day))
            .map(dayName)
            .join(' ')
    const hours = startTime === endTime ? t('promo.allDay') : `${startTime}–${endTime}`
    const [from, to] = [startDate, endDate].map((day) => (day ? formatDate(day, DATE) : '…'))
    const season = startDate || endDate ? ` · ${from === to ? from : `${from} – ${to}`}` : ''
    return `${daysText} · ${hours}${season}`
  }

  function statusTag(promotion: Promotion): Markup {
    const status = promotionStatus(client.state, promotion, client.now(), client.page.activeStore)
    const colour = { off: 'orange', live: 'green', scheduled: undefined } as const
    return tag(t(`promo.status.${status}`), colour[status])
  }

  function promotionTable(): Markup {
    const { state, money, page } = client
    const words = page.search.toLowerCase()
    const found = (state.promotions ?? [])
      .map((promotion) => ({ promotion, targets: promotionTargetNames(state, promotion).join(', ') }))
      .filter(({ promotion, targets }) => `${promotion.name} ${targets}`.toLowerCase().includes(words))
    const offer = (row: Promotion) =>
      row.type === 'price' ? t('promo.priceAt', { price: money(row.value) }) : promotionLabel(row, money)
    const columns: readonly ListColumn<(typeof found)[number]>[] = [
      {
        label: t('common.name'),
        card: 'title',
        cell: ({ promotion }) => promotion.name,
        initials: ({ promotion }) => promotion.name,
      },
      { label: t('promo.offer'), named: true, cell: ({ promotion }) => offer(promotion) },
      { label: t('promo.targets'), named: true, cell: ({ targets }) => targets },
      { label: t('promo.when'), named: true, cell: ({ promotion }) => whenText(promotion) },
      { label: t('common.status'), cell: ({ promotion }) => statusTag(promotion) },
      { label: '', card: 'action', cell: ({ promotion }) => editButton('promotions', promotion.id) },
    ]
    const none = words
      ? empty(t('list.noResults'), '')
      : empty(t('promo.emptyTitle'), t('promo.emptyHint'), { icon: 'percent' })
    return html`<div class="stack">${notice(t('promo.hint'))}${found.length ? table(columns, found) : none}</div>`
  }

  // ---------- the form ----------

  /** Items that are ticked stay in sight, whatever is searched. */
  function itemChips(ticked: readonly string[], search = ''): Markup {
    const words = search.trim().toLowerCase()
    const byName = (a: Item, b: Item) => a.name.localeCompare(b.name)
    const live = client.state.items.filter((item) => !item.deleted)
    const chosen = live.filter(({ id }) => ticked.includes(id)).sort(byName)
    const others = live.filter((item) => !ticked.includes(item.id) && itemText(item).includes(words)).sort(byName)
    const options = [...chosen, ...others.slice(0, ITEMS_IN_SIGHT)]
    if (!options.length) return html`<p class="muted">${t(words ? 'list.noResults' : 'list.emptyDefault')}</p>`
    return tickChips({ label: t('promo.items'), name: 'itemIds', options, ticked })
  }

  function targetFields({ categoryIds = [], itemIds = [], tags = [] }: Partial<Promotion>): Content {
    const { categories, items } = client.state
    const known = tagsInUse(client.state).join(', ')
    const help = known ? t('promo.tagsKnown', { tags: known }) : t('promo.tagsHelp')
    return [
      categories.length > 0 && html`<h3>${t('schema.categories')}</h3>`,
      categories.length > 0 &&
        tickChips({ label: t('schema.categories'), name: 'categoryIds', options: categories, ticked: categoryIds }),
      html`<h3>${t('promo.items')}</h3>`,
      items.length > ITEMS_IN_SIGHT && searchBox('', t('common.search'), 'promotion-items'),
      html`<div data-promotion-items>${itemChips(itemIds)}</div>`,
      field('tags', t('promo.tags'), tags.join(', '), 'text', { full: true, help }),
    ]
  }

  function whenFields(promotion: Partial<Promotion>): Content {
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

  function tellValue({ form, value }: HTMLInputElement): void {
    const help = form?.querySelector('#field-value-help')
    if (help) help.textContent = valueHelp(value)
  }

  const openStores = () => client.state.stores.filter(isActive)

  function edit(id?: string): void {
    const stored = findById(client.state.promotions, id)
    const promotion: Partial<Promotion> = stored ?? {}
    const newId = client.uid()
    const stores = openStores()
    const offered = stores.length > 1 ? stores : []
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
      fieldGroup(t('promo.when'), whenFields(promotion)),
      offered.length > 0 &&
        fieldGroup(
          t('promo.stores'),
          tickChips({ label: t('promo.stores'), name: 'storeIds', options: offered, ticked: storeIds }),
          { help: t('promo.storesHelp') },
        ),
      field('active', t('common.active'), active !== false, 'checkbox'),
      stored && deleteButton('promotions', stored.id),
    ]

    async function save(form: HTMLFormElement): Promise<void> {
      const text = (name: string) => formText(form, name)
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
      const problem = promotionProblem(entry)
      if (problem) throw new FieldError(PROBLEM_FIELD[problem], t(problem))
      const offeredStores = offered.map((store) => store.id)
      const record = promotionRecord(stored, entry, { id: stored?.id ?? newId, offeredStores })
      await saveEntity(client, 'promotions', stored, { ...record })
      // A new promotion starts with the hours of a happy hour: whoever left them there reads so.
      finishSheet(client, joinFacts([t('promo.saved'), entry.active && whenText(record)]))
    }
    client.showModal(`${t(stored ? 'common.edit' : 'common.add')} · ${t('promo.label')}`, body, save, {
      name: 'edit-promotions',
      wide: true,
      input: [{ on: '#promotion-items', run: searchItems }],
      change: [{ on: '#field-type', run: tellValue }],
    })
  }

  function searchItems(box: HTMLInputElement): void {
    const place = box.form?.querySelector('[data-promotion-items]')
    if (box.form && place) fill(place, itemChips(checkedValues(box.form, 'itemIds'), box.value))
  }

  return { table: promotionTable, edit }
}
