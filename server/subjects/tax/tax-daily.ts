import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { shiftDay } from '../../../shared/core/business-day.ts'
import { runToEnd } from '../../../shared/core/incremental-sum.ts'
import { fiscalCsvSteps, transactionSteps } from '../../../shared/plugins/l10n_id/exports.ts'
import { config, PLUGIN } from '../../../shared/plugins/l10n_id/rules.ts'
import { fiscalTimeZone, localParts } from '../../../shared/receipts/fiscal-month.ts'
import { pluginActive } from '../../../shared/schemas/hooks.ts'
import type { Shop } from '../../shop.ts'

/** Exports yesterday's receipts of each taxed shop, if the owner turned it on. Each day is written once. */
export function exportYesterday({ state, now }: Pick<Shop, 'state' | 'now'>, folder: string): void {
  if (!config(state).dailyExport) return
  for (const { id: storeId } of state.stores.filter((store) => pluginActive(state, PLUGIN, store.id))) {
    const today = localParts(new Date(now()).toISOString(), fiscalTimeZone(state, storeId)).date
    const day = shiftDay(today, -1)
    const path = join(folder, `pbjt-${storeId}-${day}.csv`)
    // An empty file may have been written too early, by a clock that was ahead.
    if (existsSync(path) && readFileSync(path, 'utf8') !== runToEnd(fiscalCsvSteps([]))) continue
    mkdirSync(folder, { recursive: true })
    const rows = runToEnd(transactionSteps(state, { storeId, from: day, to: day }))
    // Renamed at the end, so that a crash leaves no partial file under the final name.
    writeFileSync(`${path}.next`, runToEnd(fiscalCsvSteps(rows)), { mode: 0o600 })
    renameSync(`${path}.next`, path)
  }
}
