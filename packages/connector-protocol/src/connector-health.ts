/*
 * Describes the health that the connector service reports: its own state and start, with one
 * record for each adapter. The types are inferred from the schemas, so a change to a schema
 * changes both.
 */
import * as z from 'zod';
import { instant } from './record-fields.ts';

export const connectorAdapterHealthSchema = z.object({
  id: z.string(),
  enabled: z.boolean(),
  status: z.enum(['disabled', 'starting', 'awaiting_link', 'healthy', 'degraded', 'stopped']),
  detail: z.string().optional(),
  /** The linked owner's id on the platform. */
  owner: z.string().optional(),
  lastAttemptAt: instant.optional(),
  lastSuccessAt: instant.optional(),
  nextAttemptAt: instant.optional(),
  consecutiveFailures: z.int().min(0).optional(),
  lastError: z.string().optional(),
});
export type ConnectorAdapterHealth = z.infer<typeof connectorAdapterHealthSchema>;

/**
 * Nothing ties the two levels together: 'healthy' here also parses beside a degraded adapter.
 */
export const connectorServiceHealthSchema = z.object({
  status: z.enum(['healthy', 'degraded']),
  startedAt: instant,
  adapters: z.array(connectorAdapterHealthSchema),
});
export type ConnectorServiceHealth = z.infer<typeof connectorServiceHealthSchema>;
