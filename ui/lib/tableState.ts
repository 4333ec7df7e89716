/** By the value of `tables.status`. A stored 2 only says that somebody has booked, for whatever day. */
export const TableStatus = { FREE: 0, OCCUPIED: 1, RESERVED: 2, DISABLED: 3 } as const

export const isActiveReservationSql = 'status IN (0, 1)'

/** How long a table waits for its guests, and how far two bookings of it must lie apart. */
export const graceHoursSql = `COALESCE((SELECT CAST(value AS REAL) FROM settings
  WHERE key = 'reservation_expire_hours' AND CAST(value AS REAL) > 0), 2)`

/** The condition on `tables` for those where guests are due; the local time is its parameter. */
export const expectsGuestsSql = `EXISTS (SELECT 1 FROM table_reservations
  WHERE table_id = tables.id AND ${isActiveReservationSql}
    AND ABS(unixepoch(?) - unixepoch(reservation_time)) < 3600 * ${graceHoursSql})`

/** What a table is at the local time that is its parameter. */
export const tableStatusSql = `CASE
  WHEN tables.status NOT IN (${TableStatus.FREE}, ${TableStatus.RESERVED}) THEN tables.status
  WHEN ${expectsGuestsSql} THEN ${TableStatus.RESERVED}
  ELSE ${TableStatus.FREE} END`
