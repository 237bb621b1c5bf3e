import { collectionNames } from '../state/collections.ts'
import type { ClientCommand } from '../state/command.ts'

/** The collections that a basket is priced with, in catalogue order. */
export const CATALOG_ENTITIES: readonly string[] = collectionNames('catalog')

export function changesCatalog({ entity, type }: ClientCommand): boolean {
  return CATALOG_ENTITIES.includes(entity as string) || type.startsWith('settings.')
}

/** A version of this device's own, until the server names the catalogue that holds the change. */
export const commandVersion = (command: ClientCommand): string => `command:${command.id}`
export const isOwnVersion = (version: string | undefined): boolean => version?.startsWith('command:') ?? false
