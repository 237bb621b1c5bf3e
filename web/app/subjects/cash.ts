/*
 * Builds the shift screens around one list of cash-outs, which the report and the shift screens
 * share. The report comes first because the shift screens open it, and cash movements come last
 * because they may have to open a shift.
 */
import type { Shift } from '../../../shared/cash/rows.ts'
import { type CashMovesDeps, createCashMoves } from '../../cash/cash-moves.ts'
import { createCashOutList } from '../../cash/cash-out-list.ts'
import { createRefusedNotice } from '../../cash/refused-notice.ts'
import { createShiftUI, type ShiftDeps } from '../../cash/shifts.ts'
import { createZSheet, type ZSheetDeps } from '../../cash/z-sheet.ts'
import type { Reasons } from '../../till/reasons.ts'
import type { Core } from '../core.ts'
import { openPersonForm } from './new-person.ts'

type CashDeps = Reasons &
  Pick<ZSheetDeps, 'ensureShift' | 'dispatch' | 'shareText'> &
  Pick<ShiftDeps & CashMovesDeps, 'pickPhoto'>

/** Wires the screens for shifts: opening, cash movements, count and report. */
export function createCashScreens({ client, extensions }: Core, deps: CashDeps) {
  const cashOuts = createCashOutList(client)
  const shiftContent = (shift: Shift) => extensions.at('shift').map((draw) => draw(shift))
  // Each extension returns a list of rows, and these are joined into one flat list. The report and
  // the refused notice use the same function, so both count the same open money.
  const openMoney = (shiftId: string) => extensions.at('openMoney').flatMap((rows) => rows(shiftId))
  const zSheet = createZSheet(client, { ...deps, ...cashOuts, openMoney, pluginContent: shiftContent })
  const shifts = createShiftUI(client, {
    ...deps,
    ...cashOuts,
    pluginContent: shiftContent,
    showZReport: zSheet.showZReport,
    // The form starts empty and hands the saved person back through `onSaved`.
    newMember: (onSaved) => openPersonForm(client, 'staff', { prefill: {}, onSaved }),
    refusedNotice: createRefusedNotice(client, openMoney),
  })
  const cash = createCashMoves(client, { ...deps, openShift: () => shifts.openShift() })
  return { shifts, cash, parts: [shifts, cash, cashOuts, zSheet] }
}
