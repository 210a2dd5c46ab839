// The owner's working day: what its file holds, and what a page may ask for. What a duty is, the page decides.
import { jsonValue } from '@corvask/base/json-value.ts';
import * as z from 'zod';
import { isValidScheduleTimezone } from '#src/core/schedule.ts';

const OFFICE_DAY_SHIFT_LIMIT = 4;
const OFFICE_DAY_RECEIPT_LIMIT = 256;
const OFFICE_DAY_SEEN_DUTY_LIMIT = 1024;

/** Epoch milliseconds. */
const timestamp = z.int().min(0);
const revision = z.int().min(0);
const shiftId = z.int().min(1);
const textWithoutOuterBlanks = (limit: number) =>
  z
    .string()
    .min(1)
    .max(limit)
    .refine((value) => value === value.trim(), 'value must not have leading or trailing whitespace');
const dutyId = textWithoutOuterBlanks(65_536);
const evidence = textWithoutOuterBlanks(8192);
const dayKey = z.string().regex(/^\d{4}-\d\d-\d\d$/);
const isUnique = (values: readonly string[]): boolean => new Set(values).size === values.length;
const uniqueDutyListSchema = (least = 0) =>
  z.array(dutyId).min(least).max(OFFICE_DAY_SHIFT_LIMIT).refine(isUnique, 'duty ids must be unique');

const officeDayShiftSchema = z
  .strictObject({
    /** The revision that opened it. */
    id: shiftId,
    openedAt: timestamp,
    slots: uniqueDutyListSchema(),
    /** Those of the slots that are pending, the next one first. */
    order: uniqueDutyListSchema(),
    cleared: z.boolean(),
  })
  .superRefine(({ slots, order }, context) => {
    const stray = order.find((id) => !slots.includes(id));
    if (stray !== undefined) context.addIssue({ code: 'custom', message: `shift order contains a duty outside slots: ${stray}` });
  })
  .refine(
    ({ slots, order, cleared }) => !cleared || (slots.length > 0 && order.length === 0),
    'a cleared shift must have admitted slots and no pending order',
  );

const officeDayEvidenceReceiptSchema = z.strictObject({ subjectKey: evidence, fingerprint: evidence, reviewedAt: timestamp });

const officeDayRecordSchema = z
  .strictObject({
    dayKey,
    timeZone: textWithoutOuterBlanks(256).refine(isValidScheduleTimezone, 'unknown time zone'),
    openedAt: timestamp,
    updatedAt: timestamp,
    shift: officeDayShiftSchema,
    /** Every duty that was in a shift of this day. None gets into a second one. */
    seenDutyIds: z.array(dutyId).max(OFFICE_DAY_SEEN_DUTY_LIMIT).refine(isUnique, 'seen duty ids must be unique'),
    evidenceReceipts: z
      .array(officeDayEvidenceReceiptSchema)
      .max(OFFICE_DAY_RECEIPT_LIMIT)
      .refine(
        (receipts) => isUnique(receipts.map(({ subjectKey, fingerprint }) => JSON.stringify([subjectKey, fingerprint]))),
        'duplicate exact evidence receipt',
      ),
  })
  .refine(({ openedAt, updatedAt }) => updatedAt >= openedAt, 'updatedAt precedes openedAt')
  .refine(
    ({ shift, seenDutyIds }) => shift.slots.every((id) => seenDutyIds.includes(id)),
    'active shift contains a duty absent from the day admission ledger',
  );
export type OfficeDay = z.infer<typeof officeDayRecordSchema>;

export const officeDayFileSchema = z
  .strictObject({ version: z.literal(1), revision, day: officeDayRecordSchema })
  .refine((file) => file.revision >= file.day.shift.id, 'revision must not precede the active shift id');

export const openOfficeDayCommandSchema = z.strictObject({ dayKey, slots: uniqueDutyListSchema() });

export const officeDayCommandSchema = z.discriminatedUnion('type', [
  z.strictObject({
    type: z.literal('reconcile-shift'),
    dayKey,
    shiftId,
    /** The duties of the shift that the page still shows. */
    presentSlotIds: uniqueDutyListSchema(),
    /** For a new shift, if this one is over. */
    proposedSlots: uniqueDutyListSchema(),
    unresolvedCount: revision,
  }),
  z.strictObject({ type: z.literal('defer-duty'), dayKey, shiftId, dutyId }),
  z.strictObject({ type: z.literal('start-next-shift'), dayKey, shiftId, slots: uniqueDutyListSchema(1) }),
  z
    .strictObject({ type: z.literal('review-evidence'), dayKey, shiftId, dutyId, subjectKey: evidence, fingerprint: evidence })
    .refine(matchesCanonicalCadenceDuty, 'review evidence identity does not match its exact cadence duty key'),
  z.strictObject({ type: z.literal('forget-evidence'), dayKey, subjectKey: evidence }),
]);
export type OfficeDayCommand = z.infer<typeof officeDayCommandSchema>;

const cadenceDutySchema = z.tuple([
  z.literal('office-duty-v1'),
  z.literal('cadence'),
  textWithoutOuterBlanks(Infinity),
  z.string(),
  z.string(),
]);

/** The id of such a duty is the compact JSON text of what it is made of. */
function matchesCanonicalCadenceDuty({
  dutyId: id,
  subjectKey,
  fingerprint,
}: {
  dutyId: string;
  subjectKey: string;
  fingerprint: string;
}): boolean {
  const { data } = cadenceDutySchema.safeParse(jsonValue(id));
  return data !== undefined && data[3] === subjectKey && data[4] === fingerprint && JSON.stringify(data) === id;
}
