import { manifest } from '../../../shared/plugins/restaurant/manifest.ts'
import { pluginConfig } from '../../../shared/plugins/switches.ts'
import type { Table } from '../../../shared/schemas/floor.ts'
import { coversOf, seatOf, tableOf } from '../../../shared/tickets/seats.ts'
import { expectedMarks, pricedTicket } from '../../../shared/tickets/ticket-record.ts'
import type { ActionTable, Client, OpensSheets } from '../../client/client.ts'
import { finishSheet } from '../../client/finish-sheet.ts'
import { type SyncingClient, syncBriefly } from '../../client/sync-briefly.ts'
import { t } from '../../i18n.ts'
import { FieldError } from '../../shell/form-check.ts'
import { requireOpenTicket } from '../../tickets/ticket-words.ts'
import { field } from '../../ui/fields.ts'
import { formValues } from '../../ui/forms.ts'
import { html, type Markup } from '../../ui/html.ts'
import { dataAttr } from '../../ui/kit.ts'

/** Sheets that ask for the number of guests when a table is opened, and change it later. */

export type CoversClient = SyncingClient & Pick<Client, 'state' | 'command' | OpensSheets>

export interface CoversDeps {
  /** Throws while the till holds a basket, which another order would replace. */
  assertFree(): void
  /** Throws while one of the tickets is open at the till, whose copy would become outdated. */
  assertNotAtTill(...ids: readonly string[]): void
  startTable(table: Table, covers?: number): void
}

const MAX_COVERS = 99
const PAD_COUNTS = [1, 2, 3, 4, 5, 6, 7, 8]

function coversPad(value: number): Markup {
  const key = (count: number) =>
    html`<button type="button" class="covers-key${count === value && ' active'}" aria-pressed="${String(count === value)}" ${dataAttr('floor-covers-key', count)}>${count}</button>`
  const otherField = field('covers', t('plugin.restaurant.coversOther'), value || '', 'number', {
    min: 0,
    max: MAX_COVERS,
    step: 1,
    inputmode: 'numeric',
    full: true,
  })
  return html`<div class="covers-pad">${PAD_COUNTS.map(key)}</div>${otherField}`
}

function readCovers(form: HTMLFormElement): number {
  const covers = Number(formValues(form).covers)
  if (!Number.isInteger(covers) || covers < 0 || covers > MAX_COVERS)
    throw new FieldError('covers', t('error.COVERS_INVALID'))
  return covers
}

export function createCovers(client: CoversClient, deps: CoversDeps) {
  /** Starts an order for the table. Asks for the number of guests first, if the store wants to know it. */
  function openTable(table: Table): void {
    deps.assertFree()
    if (!pluginConfig(client.state, manifest, table.storeId).askCovers) {
      deps.startTable(table)
      return
    }
    const start = (form: HTMLFormElement) => {
      const covers = readCovers(form)
      client.closeModal()
      deps.startTable(table, covers)
    }
    client.showModal(t('plugin.restaurant.coversTitle', { name: table.name }), coversPad(0), start, {
      kind: 'sheet',
      cta: true,
      submit: t('plugin.restaurant.start'),
      name: 'floor-covers',
    })
  }

  function editCovers({ dataset: { id = '' } }: HTMLElement): void {
    const shownTicket = requireOpenTicket(client.state, id)
    deps.assertNotAtTill(id)

    async function save(form: HTMLFormElement): Promise<void> {
      const covers = readCovers(form)
      // Reads the ticket again: a colleague may have added to it or to its kitchen notes while the sheet was open.
      await syncBriefly(client)
      const ticket = requireOpenTicket(client.state, id)
      const restaurant = { ...seatOf(ticket), tableId: tableOf(ticket) ?? '', covers }
      const { name } = ticket
      const data = { ...(name !== undefined && { name }), ext: { ...ticket.ext, restaurant }, ...expectedMarks(ticket) }
      // The same number again would make the table's bill outdated.
      if (covers !== coversOf(ticket)) await client.command('ticket.save', { ...pricedTicket(ticket), ...data })
      finishSheet(client, t('plugin.restaurant.coversSaved', { covers }))
    }
    const title = t('plugin.restaurant.coversTitle', { name: shownTicket.name || t('common.openTicket') })
    client.showModal(title, coversPad(coversOf(shownTicket)), save, { kind: 'sheet', cta: true, name: 'floor-covers' })
  }

  const actions: ActionTable = {
    'floor-covers': editCovers,
    'floor-covers-key': (key) => {
      const form = key.closest('form')
      const covers = form?.querySelector<HTMLInputElement>('[name="covers"]')
      if (!form || !covers) return
      covers.value = key.dataset.id ?? ''
      form.requestSubmit()
    },
  }
  return { openTable, actions }
}
