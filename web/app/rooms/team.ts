import type { Room } from '../room.ts'

export const team: Room = {}
