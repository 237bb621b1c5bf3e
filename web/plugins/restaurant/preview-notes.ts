/*
 * Turns each note of a table preview into a translated sentence, choosing the text by the note's
 * code. Amounts go through the formatter that the caller passes in, so they match the sums shown
 * above the notes.
 */
import type { PreviewNote } from '../../../shared/plugins/restaurant/preview.ts'
import { type TextKey, t } from '../../i18n.ts'

/** Texts for the notes of a table preview. */

const NO_VALUE = '—'
const DINING_KEYS: Readonly<Record<string, TextKey>> = { dine_in: 'common.dineIn', takeaway: 'common.takeaway' }

function diningName(option: string | null): string {
  // No option at all shows a dash, a known one its translation, and any other value appears as it
  // is within a general text.
  if (!option) return NO_VALUE
  const key = DINING_KEYS[option]
  return key ? t(key) : t('plugin.restaurant.orderType', { value: option })
}

export function noteText(note: PreviewNote, formatDelta: (amount: number) => string): string {
  switch (note.code) {
    case 'rename':
      return t('plugin.restaurant.note.rename', { from: note.from || NO_VALUE, to: note.to })
    case 'occupied':
      return t('plugin.restaurant.note.occupied', { names: note.names.join(', ') })
    case 'overCapacity':
      return t('plugin.restaurant.note.overCapacity', { covers: note.covers, capacity: note.capacity })
    case 'mergeInto': {
      const names = { from: note.from || NO_VALUE, to: note.to || NO_VALUE }
      return t('plugin.restaurant.note.mergeInto', { ...names, count: note.lines })
    }
    case 'diningOption': {
      const options = { from: diningName(note.from), to: diningName(note.to) }
      return t('plugin.restaurant.note.diningOption', options)
    }
    case 'covers':
      return t('plugin.restaurant.note.covers', { covers: note.covers })
    case 'recalculated':
      return t('plugin.restaurant.note.recalculated', { delta: formatDelta(note.delta) })
    default:
      // Codes without values of their own need no case, as the code completes the text key. A note
      // whose text has placeholders needs a case that fills them.
      return t(`plugin.restaurant.note.${note.code}`)
  }
}
