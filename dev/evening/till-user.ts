import { PIN } from '../../server/testing.ts'
import { pageContext } from './clock.ts'
import { createHand, elementText, parseAmount } from './hand.ts'
import type { House } from './house.ts'
import { MANAGER, PEOPLE } from './shop.ts'
import { createTill, type TillPage } from './till.ts'

/** Simulates a person with a till of their own, who uses only the buttons on its screen. */

const SECOND = 1_000
const BLINK_MS = 100
export const STARTING_CASH = 1_000_000
export const SUBMIT = '#modal-form button[type=submit]'

/** Buttons that leave a sheet. The first one on the screen is used. */
const EXIT_BUTTONS = [
  '[data-approval-close], [data-pay-list="close"]',
  '#modal-root [data-action="new-sale"]',
  '#modal-root [data-action="leave-modal"], #modal-root [data-leave]',
  '.pay-screen [data-pay-attempt="cancel"]',
  '#modal-root [data-back], #modal-root [data-action="close-shift-edit"]',
  '#modal-root [data-action="close-modal"]',
]

export async function createTillUser(house: House, name: string) {
  const { clock, note, shop } = house
  const till = createTill(clock, house.createConnection())
  let page: TillPage = till.open()
  house.tills.push(() => page)
  const hand = createHand(clock, () => page)
  const { find, tap, type, readText } = hand
  const isWaiter = shop.devices.get(name) === 'waiter'
  /** The person who is signed in: perhaps a colleague, for a moment. */
  let currentPerson = name
  const log = (text: string) => note(`${name} ${text}`)
  const basket = () => page.client.page.basket

  /**
   * Notes cash that went into a drawer, or out of it if the amount is negative: the drawer that the till's text names,
   * or else this till's own.
   */
  function recordCash(table: string, amount: number, text = ''): void {
    const [, shiftOwner] = /drawer of (\w+)/.exec(text) ?? []
    const namedShift = page.client.state.shifts.findLast(({ staffId }) => staffId === shiftOwner)
    house.guests.recordPayment(table, 'cash', amount, (namedShift ?? page.client.currentShift())?.id)
  }

  /** Ids of all money that this till has booked. Refused commands count too: their money has moved all the same. */
  function bookedIds(): unknown[] {
    const { state, envelope } = page.client
    const { sales, cashMovements, ticketPayments = [], valueReceipts = [], accountPayments = [] } = state
    const rows: ReadonlyArray<{ id?: string; deviceId?: string }> = [
      ...sales,
      ...cashMovements,
      ...ticketPayments,
      ...(valueReceipts as readonly object[]),
      ...accountPayments,
    ]
    const refused = envelope?.rejected?.filter(({ sale, part }) => sale ?? part) ?? []
    const deviceRows = rows.filter(({ deviceId }) => deviceId === envelope?.deviceId)
    return [...deviceRows.map(({ id }) => id), ...refused.map(({ command }) => command.data.id)]
  }

  async function signIn(): Promise<void> {
    await tap(`[data-pin-person="${currentPerson}"]`)
    await type('[data-pin-input]', PIN)
    await tap('[data-pin-confirm]')
  }
  async function unlock(): Promise<void> {
    while (!find('button')) await clock.pause(BLINK_MS)
    for (let attempt = 0; attempt < 3 && find('[data-pin-confirm]') && !find('#modal-root .modal'); attempt++)
      await signIn()
  }
  async function switchPerson(person: string): Promise<void> {
    await tap('[data-action="lock-device"]')
    // A payment that waits for its answer doesn't let anybody else in.
    if (!find('[data-pin-confirm]')) return
    log(`makes room for ${person}`)
    currentPerson = person
    await unlock()
  }
  /** Signs in the till's own person again after a colleague. */
  async function switchBack(): Promise<void> {
    await closeSheets()
    if (currentPerson !== name) await switchPerson(name)
    await unlock()
  }
  /** Enrols the till with a code from the office. */
  async function enroll(): Promise<void> {
    await tap('[data-action="enroll-code-entry"]')
    const profile = shop.devices.get(name)
    const { code } = await house.request('POST /api/devices/enroll-code', {
      storeId: 'main',
      ...(profile && { profile }),
    })
    await type('#modal-root input', String(code))
    await tap(SUBMIT)
    while (!find('[data-pin-confirm]') || find('#modal-root .modal')) await clock.pause(BLINK_MS)
  }
  /** Connects the till with the key that the server printed. Its own person then takes over from the owner. */
  async function connect(): Promise<void> {
    await type('#login-form [name="token"]', house.ownerKey)
    await tap('#login-form [type=submit]')
    while (!find('[data-action="switch-staff"]')) await clock.pause(BLINK_MS)
    await tap('[data-action="switch-staff"]')
    await signIn()
  }
  async function setUpTill(): Promise<void> {
    await unlock()
    const isFirstTill = name === PEOPLE.find((person) => !shop.devices.has(person))
    await (isFirstTill && !shop.isPlain ? connect() : enroll())
    await unlock()
    if (!isWaiter) await openShift()
    void watchNotices()
  }
  async function openShift(): Promise<void> {
    await closeSheets()
    await goTo('shifts')
    await tap('[data-action="open-shift"]')
    await type('#modal-form [name="startingCash"]', STARTING_CASH)
    await tap(SUBMIT)
    await closeSheets()
    await goTo('pos')
  }
  /** Switches the till off for a while. The page's memory is lost, and its disk stays. */
  async function crash(ms: number): Promise<void> {
    readNotices()
    log('has no battery left')
    page.isAlive = false
    await clock.pause(ms)
    page = till.open()
    await unlock()
  }
  /** Dispatches the same events as a browser. */
  async function loseNetwork(ms: number): Promise<void> {
    for (const isOnline of [false, true]) {
      till.connection.setOn(isOnline)
      log(isOnline ? 'is on the network again' : 'loses the network')
      pageContext.run(page, () => page.window.dispatchEvent(new page.window.Event(isOnline ? 'online' : 'offline')))
      await clock.pause(ms)
    }
  }

  let previousNotices: string[] = []
  /** Logs the till's new notices. If one says to give cash back, the guests get it. */
  function readNotices(): void {
    const elements = page.isAlive ? [...page.document.querySelectorAll('.toast-text, [data-receipt-news]')] : []
    const notices = [...new Set(elements.map(elementText))].filter(Boolean)
    for (const text of notices.filter((notice) => !previousNotices.includes(notice))) {
      log(`hears: ${text}`)
      const [, table, amount = ''] = /^(\S+): its guests .*Give (Rp [\d.]+) back in cash/.exec(text) ?? []
      const sale = house.state().sales.find((row) => row.type === 'SALE' && `#${row.number}` === table)
      if (table) recordCash(house.tables.get(sale?.id ?? '') ?? table, -parseAmount(amount), text)
    }
    previousNotices = notices
  }
  async function watchNotices(): Promise<void> {
    for (; ; await clock.pause(2 * SECOND)) readNotices()
  }

  /** Confirms a sheet, and the reason and approval that it may ask for. */
  async function confirm(button = SUBMIT): Promise<void> {
    house.presences.push({ deviceId: page.client.envelope?.deviceId ?? '', from: clock.now(), by: currentPerson })
    await tap(button)
    if (await tap('[name="reasonId"]')) await tap(SUBMIT)
    for (const person of [MANAGER, 'owner']) {
      if (!(await tap(`#approval-root [data-pin-person="${person}"]`))) continue
      await type('[data-pin-input]', PIN)
      log(`has ${person} agree to: ${readText('#approval-root .modal-body').slice(0, 60)}`)
      await tap('[data-pin-confirm]')
    }
    readNotices()
  }
  /** Returns true if the till booked money during the work. */
  async function bookMoney(work: () => Promise<unknown> = confirm): Promise<boolean> {
    const previousIds = bookedIds()
    await work()
    return bookedIds().some((id) => !previousIds.includes(id))
  }

  async function closeSheets(): Promise<void> {
    const isOpen = () => find('#modal-root *, #approval-root, #pay-exceptions-sheet')
    for (let attempt = 0; attempt < 8 && isOpen(); attempt++) {
      if (/(Leave payment|Discard)$/.test(readText(SUBMIT)) && (await tap(SUBMIT))) continue
      const exit = EXIT_BUTTONS.find((selector) => find(selector))
      if (!exit || !(await tap(exit))) break
    }
    // A terminal may answer later than people wait.
    if (isOpen() && !find('.pay-screen')) house.reportFault('no way on', readText('body').slice(-600))
  }
  const goTo = (key: string) => tap(`[data-action="navigate"][data-id="${key}"]`)

  await setUpTill()
  return {
    name,
    isWaiter,
    ...hand,
    basket,
    page: () => page,
    log,
    recordCash,
    confirm,
    bookMoney,
    switchBack,
    switchPerson,
    crash,
    loseNetwork,
    closeSheets,
    goTo,
  }
}
export type TillUser = Awaited<ReturnType<typeof createTillUser>>
