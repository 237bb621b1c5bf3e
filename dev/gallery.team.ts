/*
 * Builds about a week or two of working times for a small team, followed by the sales that its
 * service charge and commissions are based on. `addDemoTeam` saves the people before their hours
 * and clocks one of them in live at the end, then passes the client to `addDemoEarnings`. There
 * the rule, settings and stock come before the sales. Days are handled as `YYYY-MM-DD` text in a
 * zone of UTC+8.
 */
import { shiftDay } from '../shared/core/business-day.ts'
import { weekStartOf, witaDay } from '../shared/plugins/team/wita.ts'
import { calculateSale } from '../shared/sale/basket.ts'
import type { Client } from '../web/client/client.ts'

/** A café's team in the middle of its week: who worked, who came late, and who went home without a word. */

const PAGE = ['navigate:timeclock']
const POOL = ['navigate:service-pool']
const COMMISSIONS = ['navigate:settings', 'commissions-open']

/**
 * Yoga's id appears in a selector here, and `.is-forgotten` relies on the entry without a
 * clock-out that `addDemoTeam` leaves for the same person.
 */
export const TEAM_SCENES: Readonly<Record<string, readonly string[]>> = {
  'clock-punch': [...PAGE, '.page-heading [data-tc-action="punch"]'],
  'clock-forgotten': [...PAGE, '.page-heading [data-tc-action="punch"]', '[data-pin-person="yoga"]'],
  'clock-correct': [...PAGE, '.is-forgotten [data-tc-action="correct"]'],
  'clock-add': [...PAGE, '[data-tc-action="manual"]'],
  'clock-shift': ['navigate:shifts', 'shift-detail'],
  'clock-labor': ['navigate:reports'],
  'clock-settings': [...PAGE, '[data-tc-action="config"]'],
  'pool-preview': [...POOL, 'pool-preview'],
  commissions: [...COMMISSIONS, '[data-commission-action="preview"]'],
  'commission-rule': [...COMMISSIONS, 'commission-rule'],
}

/**
 * Id, name, role, usual start and usual end. The position in this list also decides which days a
 * person is absent, so reordering it changes the pattern.
 */
const CREW = [
  ['ayu', 'Komang Ayu', 'waiter', '07:58', '16:04'],
  ['yoga', 'Nyoman Yoga', 'waiter', '14:57', '23:08'],
  ['darma', 'Ketut Darma', 'stock', '07:02', '15:05'],
  ['laksmi', 'Putu Laksmi', 'manager', '15:26', '23:40'],
] as const

export async function addDemoTeam(client: Client): Promise<void> {
  const { page, command, now } = client
  const storeId = page.activeStore
  const today = witaDay(now())
  // The offset is written out, so the result doesn't depend on the device's time zone: 07:58 on
  // one day becomes 23:58 UTC on the day before.
  const instant = (day: string, time: string) => new Date(`${day}T${time}:00+08:00`).toISOString()
  for (const [id, name, role] of CREW) await command('entity.upsert', { id, name, role }, { entity: 'staff' })
  // A photo is required in this store, which is why the clock-in below brings one. Laksmi's
  // planned start of 15:00 makes her usual 15:26 a delay of 26 minutes.
  await command('staff.clock.config', {
    selfie: { [storeId]: 'required' },
    plannedStart: { laksmi: '15:00' },
  })
  const first = shiftDay(weekStartOf(today), -7)
  // Fourteen days from the start of last week, cut off before today. Days in this form sort as
  // text in calendar order, so `<` is enough. On the third day of a week, nine remain: seven from
  // last week and two from this one.
  const days = Array.from({ length: 14 }, (_, index) => shiftDay(first, index)).filter((day) => day < today)
  for (const [dayIndex, day] of days.entries()) {
    for (const [personIndex, [staffId, , , from, to]] of CREW.entries()) {
      // Yoga's shift on the last day before today stays open: no clock-out and no breaks.
      const isForgotten = staffId === 'yoga' && day === days.at(-1)
      // Gives days off in a rotating pattern. On day 0 Ayu is off (0 + 0), on day 4 Yoga (4 + 1).
      // The forgotten shift is exempt, or it could fall on a day off and the scene would lose it.
      if ((dayIndex + personIndex) % 5 === 0 && !isForgotten) continue
      const breaks = isForgotten ? [] : [{ start: instant(day, '15:30'), end: instant(day, '16:00') }]
      const times = { clockIn: instant(day, from), clockOut: isForgotten ? null : instant(day, to) }
      const reason = 'Copied from the book'
      const takenBreaks = staffId === 'ayu' || staffId === 'darma' ? [] : breaks
      await command('staff.clock.correct', { staffId, storeId, ...times, breaks: takenBreaks, reason })
    }
  }
  // Clocks in as Ayu through `as`, so the entry belongs to her and not to whoever is signed in.
  await command('staff.clock.in', { storeId, photos: [drawSelfie()] }, { as: { staffId: 'ayu' } })
  await addDemoEarnings(client)
}

/** Adds a commission rule, and sales with a service charge. */
async function addDemoEarnings(client: Client): Promise<void> {
  const { page, command, now } = client
  const storeId = page.activeStore
  const rule = { name: 'Oleh-oleh', type: 'percent', value: 3, effectiveFrom: '2026-01-01' } as const
  await command('team.commission.rule', { id: 'gifts', ...rule })
  await command('settings.update', { requireShift: false })
  await command('plugins.configure', { id: 'team', config: { laborCosts: 18_000 } })
  const store = client.state.stores.find(({ id }) => id === storeId)
  await command('entity.upsert', { ...store, id: storeId, serviceChargeRate: 10 }, { entity: 'stores' })
  // Covers both sales below, which take 24 and 25 pieces, 49 in all.
  await command('stock.adjust', { itemId: 'tote', quantity: 100, reason: 'Delivered', storeId })
  // Cashiers would each open a drawer first.
  for (const [index, staffId] of ['laksmi', client.actor()].entries()) {
    const sale = { storeId, lines: [{ itemId: 'tote', quantity: 24 + index }] }
    // The payment has to match the total, so the total is calculated from the same sale data. It
    // reads the client's state after the store was given its service charge; computed earlier, it
    // would lack those 10 percent.
    const { total: amount } = calculateSale(client.state, sale, { at: now() })
    await command('sale.complete', { ...sale, payments: [{ methodId: 'cash', amount }] }, { as: { staffId } })
  }
}

/**
 * Paints a simple portrait from three squares and returns it as a JPEG data URL. The order
 * matters, as later squares cover earlier ones: background, face, then body. The body starts at 40
 * and is 48 high, so the canvas cuts it off at 64. `getContext` may return null; then nothing is
 * painted and the blank canvas is still encoded.
 */
function drawSelfie(): string {
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width: 64, height: 64 })
  const paper = canvas.getContext('2d')
  for (const [colour, x, y, size] of [
    ['#c9dad6', 0, 0, 64],
    ['#8a5a3c', 18, 10, 28],
    ['#17403a', 8, 40, 48],
  ] as const) {
    if (!paper) continue
    paper.fillStyle = colour
    paper.fillRect(x, y, size, size)
  }
  return canvas.toDataURL('image/jpeg', 0.8)
}
