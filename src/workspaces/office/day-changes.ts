/*
 * Works out the next state of an office day from the current day and a command, without reading
 * storage or a clock. A change gives a new object and leaves the given day untouched; a refusal
 * gives its reason instead. Duties leave the order of a shift when they are reviewed or no longer
 * shown, but stay in the day's list of seen duties, against which a later shift is filtered.
 */
import type { OfficeDay, OfficeDayCommand } from './day-record.ts';

/** Why a command changed nothing; the page then goes on from the day as it is. */
export type OfficeDayRefusal = 'stale-day' | 'no-change' | 'stale-shift' | 'duty-not-pending' | 'shift-not-complete';

/**
 * The caller supplies both: the revision becomes the id of a shift that the change opens, and the
 * time goes into the stamps.
 */
interface Change {
  revision: number;
  at: number;
}

export function newOfficeDay(calendar: Pick<OfficeDay, 'dayKey' | 'timeZone'>, slots: string[], { revision, at }: Change): OfficeDay {
  const { dayKey, timeZone } = calendar;
  const shift = { id: revision, openedAt: at, slots, order: slots, cleared: false };
  return { dayKey, timeZone, openedAt: at, updatedAt: at, shift, seenDutyIds: slots, evidenceReceipts: [] };
}

/** The day after the command, or why it stays as it is. */
export function changeOfficeDay(day: OfficeDay, command: OfficeDayCommand, change: Change): OfficeDay | OfficeDayRefusal {
  const { shift, evidenceReceipts } = day;
  const { at } = change;
  // Comes before the shift check, since this command has no shift id.
  if (command.type === 'forget-evidence') {
    const otherReceipts = evidenceReceipts.filter(({ subjectKey }) => subjectKey !== command.subjectKey);
    return otherReceipts.length === evidenceReceipts.length ? 'no-change' : { ...day, evidenceReceipts: otherReceipts, updatedAt: at };
  }
  if (command.shiftId !== shift.id) return 'stale-shift';
  const { order, slots } = shift;
  switch (command.type) {
    case 'reconcile-shift': {
      // A cleared shift returns here even with nothing new, so a later unresolved count can't
      // reopen it. An empty one falls through and ends as no-change.
      if (shift.cleared || slots.length === 0) {
        const next = withNextShift(day, command.proposedSlots, change);
        if (next !== 'no-change' || shift.cleared) return next;
      }
      const pending = order.filter((id) => command.presentSlotIds.includes(id));
      const cleared = slots.length > 0 && pending.length === 0 && command.unresolvedCount === 0;
      // The filter can only remove duties, so equal lengths mean an equal order.
      if (pending.length === order.length && cleared === shift.cleared) return 'no-change';
      return { ...day, shift: { ...shift, order: pending, cleared }, updatedAt: at };
    }
    case 'defer-duty': {
      const { dutyId } = command;
      if (!order.includes(dutyId)) return 'duty-not-pending';
      if (order.at(-1) === dutyId) return 'no-change';
      return { ...day, shift: { ...shift, order: [...order.filter((id) => id !== dutyId), dutyId] }, updatedAt: at };
    }
    case 'start-next-shift':
      return order.length > 0 ? 'shift-not-complete' : withNextShift(day, command.slots, change);
    default: {
      const { dutyId, subjectKey, fingerprint } = command;
      // A known receipt isn't added twice, which the record schema would reject, yet its duty
      // still leaves the order. Even after the last duty `cleared` stays false: only a reconcile
      // sets it.
      const isReviewed = evidenceReceipts.some((receipt) => receipt.subjectKey === subjectKey && receipt.fingerprint === fingerprint);
      if (!order.includes(dutyId)) return isReviewed ? 'no-change' : 'duty-not-pending';
      return {
        ...day,
        shift: { ...shift, order: order.filter((id) => id !== dutyId), cleared: false },
        evidenceReceipts: isReviewed ? evidenceReceipts : [...evidenceReceipts, { subjectKey, fingerprint, reviewedAt: at }],
        updatedAt: at,
      };
    }
  }
}

/** Adds a shift of the proposed duties that no shift of the day has had. */
function withNextShift(day: OfficeDay, proposed: string[], { revision, at }: Change): OfficeDay | 'no-change' {
  const unseenDutyIds = proposed.filter((id) => !day.seenDutyIds.includes(id));
  if (unseenDutyIds.length === 0) return 'no-change';
  const shift = { id: revision, openedAt: at, slots: unseenDutyIds, order: unseenDutyIds, cleared: false };
  return { ...day, shift, seenDutyIds: [...day.seenDutyIds, ...unseenDutyIds], updatedAt: at };
}
