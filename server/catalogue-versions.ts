import { applyCommand } from '../shared/engine/apply.ts'
import { roleList } from '../shared/schemas/role-rights.ts'
import type { ClientCommand } from '../shared/state/command.ts'
import type { State } from '../shared/state/model.ts'
import { applyWithCatalog, buildCatalogSnapshot, freezesPrices, pricingState } from '../shared/state/snapshot.ts'
import { changesCatalog, mergedVersion } from '../shared/wire/catalogue-changes.ts'
import { textOf } from './call.ts'
import { type Catalogue, type CatalogueRow, createCatalogues } from './catalogues.ts'

/** Which catalogue a till sold with: each has the name of the command that made it. */

const FIRST = 'start'

const versionOf = ({ catalogVersion }: ClientCommand) => textOf(catalogVersion).replace(/^(command|shop):/, '')

/** `kept` are those of a shop that was there before. */
export function createCatalogueVersions(first: State, kept?: readonly CatalogueRow[]) {
  const catalogues = createCatalogues(kept)
  let current = kept?.at(-1)?.version ?? FIRST
  if (!kept) freeze(FIRST, first)

  function freeze(version: string, state: State): void {
    catalogues.add(version, { snapshot: buildCatalogSnapshot(state), caps: roleList(state) })
    current = version
  }

  /** A till names the catalogue after its own change `command:<id>`, until the server's name for it arrives. */
  const of = (command: ClientCommand): Catalogue | undefined =>
    freezesPrices(command.type) ? catalogues.get(versionOf(command)) : undefined

  /**
   * Keeps the catalogue after a change of it. Where others changed it too since its till last heard of them, that till sells
   * at prices that the shop never had: the change names these, and the shop's own get another name.
   */
  function follow(command: ClientCommand, before: State, state: State): void {
    if (!changesCatalog(command) && command.entity !== 'roles') return
    const base = versionOf(command)
    const isMerged = base !== '' && base !== current
    const seen = isMerged && catalogues.get(base)
    if (seen) {
      try {
        // The log of a shop that grows in place names the command already.
        const priced = { ...pricingState(before, seen.snapshot), audit: [] }
        const snapshot = buildCatalogSnapshot(applyWithCatalog(priced, command, null, applyCommand))
        catalogues.add(command.id, { snapshot, caps: seen.caps })
      } catch {
        // What was sold since is refused, and goes again where it costs the same today.
      }
    }
    freeze(isMerged ? mergedVersion(command) : command.id, state)
  }

  return { current: () => current, of, follow, rows: catalogues.rows, readAhead: catalogues.readAhead }
}
