import * as z from 'zod';
import { someText } from './record-fields.ts';

/** The answer to everything that the connector service takes on for the owner. */
export const connectorDeliveryReceiptSchema = z.object({ accepted: z.literal(true), deliveryId: someText });
export type ConnectorDeliveryReceipt = z.infer<typeof connectorDeliveryReceiptSchema>;
