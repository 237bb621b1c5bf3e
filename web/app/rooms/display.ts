/*
 * Exports a room without `atOnce` or `whenAsked`, so it adds nothing.
 */
import type { Room } from '../room.ts'

export const display: Room = {}
