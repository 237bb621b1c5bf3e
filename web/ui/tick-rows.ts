import { switchRow } from './fields.ts'
import type { Markup } from './html.ts'

/** Switches of which several may be on. */
export const tickRows = (
  name: string,
  options: ReadonlyArray<{ id: string; name: string; help?: string }>,
  ticked: readonly string[],
): Markup[] =>
  options.map(({ id, name: text, help }) =>
    switchRow({
      name,
      id: `field-${name}-${id}`,
      label: text || id,
      help,
      checked: ticked.includes(id),
      attrs: { value: id },
    }),
  )
