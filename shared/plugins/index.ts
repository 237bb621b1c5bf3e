import type { CommandTable } from '../engine/registry.ts'

export function pluginCommandTables(): CommandTable[] {
  return []
}
