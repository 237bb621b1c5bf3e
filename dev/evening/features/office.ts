import type { Fault } from '../books.ts'
import type { Cashier } from '../cashier.ts'
import type { Feature } from '../feature.ts'
import type { House } from '../house.ts'
import { files } from './files.ts'
import { statements } from './statements.ts'
import { stock } from './stock.ts'

/** Some managers go through the pages of the office next morning. Nobody sells at their till any more. */

const SUBJECTS: ReadonlyArray<Omit<Feature, 'odds'>> = [stock, statements, files]

export const office: Feature = {
  odds: 40,
  opens(shop, draw) {
    for (const subject of SUBJECTS) subject.opens?.(shop, draw)
  },
  async *reads(house: House, manager: Cashier): AsyncGenerator<Fault> {
    await manager.opensOffice()
    for (const { reads } of SUBJECTS) yield* reads?.(house, manager) ?? []
  },
}
