import { hasAllReceipts } from '../../shared/cash/expected.ts'
import type { Shift } from '../../shared/cash/rows.ts'
import type { ActionTable } from '../client/client.ts'
import type { FieldListener, Screen } from '../client/screen.ts'
import { watchPresses } from '../client/watch-presses.ts'
import type { Markup } from '../ui/html.ts'
import { createShiftClose, type ShiftCloseClient, type ShiftCloseDeps } from './shift-close.ts'
import { createShiftDetail, type ShiftDetailClient, type ShiftDetailDeps } from './shift-detail.ts'
import { createShiftOpen, type ShiftOpenClient, type ShiftOpenDeps } from './shift-open.ts'
import { createShiftPage, type ShiftPageClient } from './shift-page.ts'

/** The till's screens around a shift, from the opening cash to the count. */

export type ShiftClient = ShiftOpenClient & ShiftCloseClient & ShiftDetailClient & ShiftPageClient

export interface ShiftDeps extends ShiftOpenDeps, ShiftDetailDeps, Pick<ShiftCloseDeps, 'refusedNotice'> {
  /** Reads the receipts of a shift that began before what this device keeps. */
  ensureShift(shiftId: string): Promise<unknown>
}

export function createShiftUI(client: ShiftClient, deps: ShiftDeps) {
  const open = createShiftOpen(client, deps)
  const { shiftDetail, shiftFacts } = createShiftDetail(client, deps)
  /**
   * Without its first sales, a long shift seems to have too much cash. If they can't be fetched, the count goes on
   * without them.
   */
  const loadReceipts = (shiftId: string) => deps.ensureShift(shiftId).catch(() => undefined)
  const close = createShiftClose(client, { refusedNotice: deps.refusedNotice, shiftDetail, loadReceipts })
  const page = createShiftPage(client, { shiftFacts })

  let requestedKey = ''
  /** Fetches the first sales of a long shift once each time that they are missing, and again if the network failed. */
  async function loadFirstSales(shift: Shift): Promise<void> {
    const { state } = client
    const key = `${shift.id} ${hasAllReceipts(state, shift)}`
    if (requestedKey === key) return
    requestedKey = key
    await deps.ensureShift(shift.id).catch(() => {
      requestedKey = ''
    })
    if (client.state !== state) client.render()
  }

  function renderShifts(): Markup {
    const shift = client.currentShift()
    if (shift) void loadFirstSales(shift)
    return page()
  }

  const actions: ActionTable = {
    'open-shift': () => open.openShift(),
    // Opens at once: a late sheet would replace a count that was begun. The page has fetched the old sales.
    'close-shift': ({ dataset }) => close.closeShift(dataset.id ?? ''),
    // The device's back button has no form around it.
    'close-shift-edit': (element) => {
      const sheet = element.closest('form') ?? element.ownerDocument.querySelector<HTMLFormElement>('#modal-form')
      if (sheet) close.closeEdit(sheet)
    },
    'denomination-step': close.stepDenomination,
    'shift-detail': async ({ dataset }) => {
      const hasMovedOn = watchPresses(client.page)
      await deps.ensureShift(dataset.id ?? '')
      if (!hasMovedOn()) await shiftDetail(dataset.id ?? '')
    },
    'shift-create-staff': () => deps.newMember(() => undefined),
  }

  const focus: readonly FieldListener[] = [{ in: 'page:pos', on: '[name="shiftCash"]', run: (field) => field.select() }]

  return {
    needsShift: open.needsShift,
    tillBusy: open.tillBusy,
    shiftGate: open.shiftGate,
    openShift: open.openShift,
    openShiftFirst: open.openShiftFirst,
    startShift: open.startShift,
    pages: { shifts: renderShifts },
    shiftDetail,
    closeShift: close.closeShift,
    actions,
    forms: { 'shift-open-form': open.submitGate },
    focus,
  } satisfies Screen & Record<string, unknown>
}
