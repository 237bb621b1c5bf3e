import type { ActionTable } from '../app/client.ts'
import type { EnterListener, FieldListener, Screen } from '../app/screen.ts'
import { focusNextField } from '../ui/next-field.ts'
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
  const close = createShiftClose(client, { refusedNotice: deps.refusedNotice, shiftDetail })
  const renderShifts = createShiftPage(client, shiftFacts)

  const form = (field: HTMLElement) => field.closest('form') as HTMLFormElement

  const actions: ActionTable = {
    'open-shift': () => open.openShift(),
    'close-shift': ({ dataset }) => close.closeShift(dataset.id ?? ''),
    // The device's back button has no form around it.
    'close-shift-edit': (element) => {
      const sheet = element.closest('form') ?? element.ownerDocument.querySelector<HTMLFormElement>('#modal-form')
      if (sheet) close.closeEdit(sheet)
    },
    'denomination-step': close.stepDenomination,
    'shift-detail': async ({ dataset }) => {
      await deps.ensureShift(dataset.id ?? '')
      await shiftDetail(dataset.id ?? '')
    },
    'shift-create-staff': () => deps.newMember(() => undefined),
  }

  const input: readonly FieldListener[] = [
    { in: 'sheet:shift-close', on: '[data-denomination]', run: (field) => close.updateDenominations(form(field)) },
    { in: 'sheet:shift-close', on: '[name="actualCash"]', run: (field) => close.closeSum(form(field)) },
  ]
  const change: readonly FieldListener[] = [
    { in: 'sheet:shift-open', on: '[name="staffId"]', run: (field) => open.syncShiftElsewhere(form(field)) },
  ]
  const focus: readonly FieldListener[] = [
    { in: 'page:pos', on: '[name="shiftCash"]', run: (field) => field.select() },
    { in: 'sheet:shift-open', on: '[name="startingCash"]', run: (field) => field.select() },
  ]
  const enter: readonly EnterListener[] = [
    { in: 'sheet:shift-close', on: '[data-enter-next] input', run: focusNextField },
  ]

  return {
    needsShift: open.needsShift,
    shiftGate: open.shiftGate,
    openShift: open.openShift,
    startShift: open.startShift,
    syncShiftElsewhere: open.syncShiftElsewhere,
    pages: { shifts: renderShifts },
    shiftDetail,
    closeShift: close.closeShift,
    closeEdit: close.closeEdit,
    closeSum: close.closeSum,
    updateDenominations: close.updateDenominations,
    stepDenomination: close.stepDenomination,
    actions,
    forms: { 'shift-open-form': open.submitGate },
    input,
    change,
    focus,
    enter,
  } satisfies Screen & Record<string, unknown>
}
