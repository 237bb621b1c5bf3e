import type { PlainObject } from '../shared/core/validate.ts'

/**
 * A shop server that somebody else wrote: ours, behind a door that refuses what only ours knows, and lets out what any of them
 * tells. Its lists name what every server takes, whatever our own engine takes by now.
 */

const TICKET = `id name lines customerId discount storeId note diningOption createdAt updatedAt shiftId ticketId redeemedPoints ext
  customerGroupId orderTypeId externalRef`
const TICKET_KEPT = `${TICKET} revision updatedBy updatedDeviceId createdBy lineAuthors claim`.split(/\s+/)

/** Of the commands that are sent in an evening. */
const MEMBERS: Readonly<Record<string, string>> = {
  'cash.move': 'id shiftId type amount note reasonId reason supplierId supplierName photos',
  'sale.complete': `id lines customerId discount payments storeId shiftId ticketId number voidReason limitOverride tipStaff
    offlineAt note diningOption redeemedPoints pricedAt ext customerGroupId orderTypeId externalRef engagementId`,
  'sale.refund': 'id saleId lines payments reason reasonId void shiftId note refundTip',
  'ticket.delete': 'id voidReason',
  'ticket.merge': 'ids targetId',
  'ticket.pay': 'id ticketId storeId methodId amount tendered reference verified payer lineShares shiftId attemptId',
  'ticket.refundPayment': 'id paymentId methodId reason shiftId storeId',
  'ticket.save': `${TICKET} voidReason expectedRevision`,
  'ticket.split': 'id newId name expectedRevision lineIds lines',
  'ticket.unseePayment': '',
}
const PAYMENT = `methodId amount reference verified depositId code attemptId part dueAt accountId balanceSeen routes tip proof
  issue`
const RECORD = 'id type entity data actor deviceId at approval grant catalogVersion'
const PUSH = 'commands deviceId carried'
const UNNAMED = /^\/api\/(customers|timesheet|payments\/tables|devices\/profile|staff\/grant\/renew|rejections\/.)/

const unknownIn = (row: object, known: string) => Object.keys(row).find((name) => !known.split(/\s+/).includes(name))

function whyRefused(command: PlainObject): string | undefined {
  const { type, data } = command as { type: string; data: PlainObject }
  const payments = Array.isArray(data.payments) ? data.payments : []
  return [
    unknownIn(command, RECORD),
    type === 'entity.upsert' && data.known !== undefined && 'known',
    MEMBERS[type] !== undefined && unknownIn(data, MEMBERS[type]),
    ...payments.map((row) => unknownIn(row, PAYMENT)),
  ].find(Boolean) as string | undefined
}

type Fetch = typeof globalThis.fetch
const told = (body: object, status = 200) => new Response(JSON.stringify(body), { status })

export function plainly(fetch: Fetch): Fetch {
  async function push(url: Parameters<Fetch>[0], init: RequestInit): Promise<Response> {
    const body = JSON.parse(String(init.body)) as PlainObject & { commands: PlainObject[] }
    const more = unknownIn(body, PUSH)
    if (more) return told({ code: 'UNKNOWN_FIELD', error: more }, 400)
    const refused = body.commands.flatMap((command) => {
      const message = whyRefused(command)
      return message ? [{ id: command.id, code: 'UNKNOWN_FIELD', message, status: 409 }] : []
    })
    const commands = body.commands.filter(({ id }) => !refused.some((row) => row.id === id))
    const answer = await fetch(url, { ...init, body: JSON.stringify({ ...body, commands }) })
    const { rejected = [], ...judged } = await answer.json()
    return told({ ...judged, rejected: [...refused, ...rejected] }, refused.length ? 409 : answer.status)
  }

  return async (url, { headers, ...init } = {}) => {
    const path = String(url)
    if (UNNAMED.test(path)) return told({ code: 'NOT_FOUND', error: 'Not found' }, 404)
    if (path === '/api/commands') return push(url, init)
    const { 'X-Tobrena-Forms': _forms, ...usual } = (headers ?? {}) as Record<string, string>
    const answer = await fetch(url, { ...init, headers: usual })
    if (path === '/api/payments/exceptions' && answer.ok) {
      const { exceptions } = await answer.json()
      return told({ exceptions: exceptions.filter((row: PlainObject) => !row.atCounter) })
    }
    if (path !== '/api/bootstrap' || !answer.ok) return answer
    const { shop: _shop, state, ...body } = await answer.json()
    const tickets = state.tickets.map((ticket: PlainObject) =>
      Object.fromEntries(Object.entries(ticket).filter(([name]) => TICKET_KEPT.includes(name))),
    )
    return told({ ...body, state: { ...state, tickets } })
  }
}
