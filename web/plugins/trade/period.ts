import { shiftDay } from '../../../shared/core/business-day.ts'
import { type Period, periodOfRange } from '../../reports/periods.ts'

/** Periods of the trade overview. */

export const PRESETS = ['1', '7', '30', 'month'] as const
type Preset = (typeof PRESETS)[number]

/** On the first of a month, `1` and `month` are the same day: the first preset wins. */
export const findPreset = ({ from, to }: Period, today: string): Preset | undefined =>
  PRESETS.find((preset) => to === today && periodOfRange(preset, today).from === from)

/** The chart shows a single day with the six days before it. */
export const chartPeriod = ({ from, to }: Period): Period => ({ from: from === to ? shiftDay(to, -6) : from, to })
