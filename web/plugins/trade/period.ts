import { shiftDay } from '../../../shared/core/business-day.ts'
import { type Period, periodOfRange } from '../../reports/periods.ts'

/** The stretches of days that a shop on notas looks at. */

export const PRESETS = ['1', '7', '30', 'month'] as const
type Preset = (typeof PRESETS)[number]

/** On the first of a month both it and the day are meant: the shorter one is said. */
export const presetOf = ({ from, to }: Period, today: string): Preset | undefined =>
  PRESETS.find((preset) => to === today && periodOfRange(preset, today).from === from)

/** The days of the chart: one day alone says little without the week before it. */
export const chartPeriod = ({ from, to }: Period): Period => ({ from: from === to ? shiftDay(to, -6) : from, to })
