import type { Room } from '../room.ts'

export const staff: Room = {}
