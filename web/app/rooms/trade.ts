import type { Room } from '../room.ts'

export const trade: Room = {}
