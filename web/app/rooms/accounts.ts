import type { Room } from '../room.ts'

export const accounts: Room = {}
