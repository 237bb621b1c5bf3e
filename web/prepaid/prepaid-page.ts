import { prepaidCsv } from '../../shared/prepaid/csv.ts'
import type { LotMove } from '../../shared/prepaid/moves.ts'
import { accountLabel, type PrepaidReport, type UpcomingLot } from '../../shared/prepaid/report.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import { accountCode, cardTail } from '../../shared/value/cards.ts'
import { lotKind, prepaidLots } from '../../shared/value/lots.ts'
import type { PrepaidLot } from '../../shared/value/rows.ts'
import { canRefund } from '../client/can-refund.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { dayOf } from '../client/page-memory.ts'
import type { Screen } from '../client/screen.ts'
import { formatDate, t } from '../i18n.ts'
import { accountantFile } from '../shell/accountant-file.ts'
import { type Column, columnTable } from '../ui/column-table.ts'
import { textField } from '../ui/fields.ts'
import { type Content, fill, html, type Markup } from '../ui/html.ts'
import { ghost, listGroup, listRow, panel, textButton } from '../ui/kit.ts'
import { headlineAmount } from '../ui/money-sheet.ts'
import { reportStores, shopChips } from '../ui/report-stores.ts'
import { pageHeading } from '../ui/tables.ts'
import { createServedPrepaid } from './served-prepaid.ts'
import { createValueItemSheet, type ValueFieldSet } from './value-item-sheet.ts'
import { dayAndYear } from './value-words.ts'

/** What the shop owes in value that was paid for: by kind, by when it runs out, and the story of one card. */

type PageClient = Pick<Client, 'money'> &
  Parameters<typeof canRefund>[0] &
  Parameters<typeof accountantFile>[0] &
  Parameters<typeof createServedPrepaid>[0] &
  Parameters<typeof createValueItemSheet>[0]

interface PrepaidPageDeps {
  document: Document
  storeAllowed(storeId: string): boolean
  valueFields: ValueFieldSet
}

const TAIL = 4
type Kind = PrepaidReport['byType'][number]

export function createPrepaidPage(client: PageClient, deps: PrepaidPageDeps) {
  const { money } = client
  const served = createServedPrepaid(client, () => client.render())
  const itemSheet = createValueItemSheet(client, deps.valueFields)
  let storeId = ''
  let last4 = ''

  /** Who runs some of the shops only never sees the others' figures. */
  const shops = () => reportStores(client.state.stores, deps.storeAllowed, '').options(storeId)
  const shop = () => storeId || (shops()[0]?.id ?? '')
  const adjusts = (lotId: string) => canRefund(client) && { action: 'prepaid-adjust', id: lotId }
  const until = (expiresAt: string | null) => `${t('prepaid.expires')} ${dayAndYear(expiresAt)}`
  const none = (text: string) => html`<p class="muted">${text}</p>`

  function outstanding({ byType, totals }: PrepaidReport): Markup {
    const column = (label: string, value: (row: Kind) => number, main = false): Column<Kind> => {
      return { label, type: 'money', value, main }
    }
    const figure = headlineAmount({
      label: t('prepaid.page.outstanding'),
      amount: money(totals.liability),
      notes: [t('prepaid.page.totalHelp')],
    })
    const kinds = columnTable<Kind>({
      caption: t('prepaid.page.outstanding'),
      money,
      rows: byType,
      columns: [
        { label: t('common.type'), type: 'text', value: ({ type }) => t(`prepaid.type.${type}`) },
        column(t('prepaid.move.issue'), ({ issued }) => issued),
        column(t('prepaid.move.use'), ({ consumed, returned }) => consumed - returned),
        column(t('prepaid.move.refund'), ({ refunded }) => refunded),
        column(t('prepaid.move.adjust'), ({ adjusted }) => adjusted),
        column(t('prepaid.move.expire'), ({ expired, residual }) => expired + residual),
        column(t('prepaid.left'), ({ liability }) => liability, true),
      ],
    })
    return html`<section class="panel outstanding">${figure}${byType.length > 0 && kinds}</section>`
  }

  /** A lot by its own account: the report hides which card it is, and names nobody. */
  function upcomingRow({ lotId, type, remaining, units, expiresAt }: UpcomingLot, lots: readonly PrepaidLot[]): Markup {
    const account = lots.find((lot) => lot.lotId === lotId)?.account ?? ''
    return listRow({
      title: `${t(`prepaid.type.${type}`)} · ${accountLabel(client.state, account).replace('card:', '')}`,
      subtitle: until(expiresAt),
      trailing: units === undefined ? money(remaining) : t('prepaid.unitsLeft', { count: units }),
      ...adjusts(lotId),
    })
  }

  const moveRow = ({ kind, at, amount }: LotMove): Markup =>
    listRow({
      title: t(`prepaid.move.${kind}`),
      subtitle: at && formatDate(at),
      trailing: html`<span class="amount moved">${amount > 0 && '+'}${money(amount)}</span>`,
    })

  function history(): Content {
    const asked = last4.trim().toUpperCase()
    if (asked.length < TAIL) return ''
    const lots = prepaidLots(client.state, { at: client.now() }).filter(
      ({ account }) => accountCode(account) !== null && cardTail(accountCode(account)) === asked,
    )
    if (!lots.length) return none(t('prepaid.page.noCard'))
    const accounts = new Set(lots.map(({ account }) => account))
    const rows = lots.map((lot) =>
      listRow({
        title: `${t(`prepaid.type.${lotKind(lot)}`)} ****${asked}`,
        subtitle: until(lot.expiresAt),
        trailing: money(lot.remaining),
        ...adjusts(lot.lotId),
      }),
    )
    const moves = [...accounts].flatMap((account) => served({ code: accountCode(account) ?? '' }).card?.moves ?? [])
    return listGroup([...rows, ...moves.map(moveRow)])
  }

  const itemRow = ({ id, name, price, value }: Item): Markup =>
    listRow({
      title: name,
      subtitle: t(`prepaid.type.${value?.type ?? 'stored'}`),
      trailing: value?.amountMode === 'free' ? t('prepaid.item.freeShort') : money(price),
      ...(client.can('catalog.write') && { action: 'prepaid-item', id }),
    })

  function draw(): Markup {
    const { state } = client
    const at = client.now()
    const report = served({ storeId: shop() })
    const lots = prepaidLots(state, { at })
    const items = state.items.filter(({ kind, active, deleted }) => kind === 'value' && active !== false && !deleted)
    const files = [
      ghost(t('prepaid.page.csvLots'), 'prepaid-csv', { id: 'lots', icon: 'download' }),
      ghost(t('prepaid.page.csvMoves'), 'prepaid-csv', { id: 'moves', icon: 'download' }),
    ]
    const ending = report.upcoming.length
      ? listGroup(report.upcoming.map((lot) => upcomingRow(lot, lots)))
      : none(t('prepaid.page.noExpiry'))
    const add = client.can('catalog.write') && textButton(t('prepaid.item.new'), 'prepaid-item', { icon: 'plus' })
    const sold = items.length ? listGroup(items.map(itemRow)) : none(t('prepaid.page.noItems'))
    const own = { full: false, help: t('prepaid.page.last4Help'), attrs: { autocapitalize: 'characters' } }
    const code = textField('last4', t('prepaid.page.last4'), last4, TAIL, own)
    const story = html`${code}<div data-card-history>${history()}</div>`
    return html`<main class="main office headed prepaid">${shopChips(shops(), 'prepaid-store', shop())}${pageHeading('', '', files)}${outstanding(report)}<div class="columns even"><div class="stack">${panel(t('prepaid.page.expiring'), ending)}${panel(t('prepaid.page.items'), sold, add)}</div>${panel(t('prepaid.page.history'), story)}</div></main>`
  }

  function exportRows(which: 'lots' | 'moves'): Promise<void> {
    const { state } = client
    const [at, storeId] = [client.now(), shop()]
    const storeName = (id: string) => nameOfStore(state, id)
    return accountantFile(client, deps.document, {
      name: `prepaid-${which}-${dayOf(at)}`,
      query: { kind: 'prepaid-file', rows: which, storeId, at },
      createLocalTable: () => prepaidCsv(state, { storeId, at, moves: which === 'moves', storeName }),
    })
  }

  const actions: ActionTable = {
    'prepaid-store': ({ dataset }) => {
      storeId = dataset.id ?? ''
      client.render()
    },
    'prepaid-item': ({ dataset }) => itemSheet(dataset.id ?? ''),
    'prepaid-csv': ({ dataset }) => exportRows(dataset.id === 'moves' ? 'moves' : 'lots'),
  }
  return {
    pages: { prepaid: draw },
    actions,
    input: [
      {
        in: 'page:prepaid',
        on: '[name="last4"]',
        run({ value }) {
          last4 = value
          const place = deps.document.querySelector('[data-card-history]')
          if (place) fill(place, html`${history()}`)
        },
      },
    ],
  } satisfies Screen
}
