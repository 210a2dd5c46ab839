import * as z from 'zod';

const channel = z.int().min(0).max(255);
const rgb = z.tuple([channel, channel, channel]);

/** How the owner's page draws terminals; one for all of them. Programs that ask while no page is connected get it as the answer. */
export const terminalViewAttributesSchema = z.object({
  foreground: rgb,
  background: rgb,
  cursor: rgb,
  ansi: z.array(rgb).length(256),
  colorSchemeMode: z.enum(['dark', 'light']),
  cursorStyle: z.enum(['bar', 'block', 'underline']),
  cursorBlink: z.boolean(),
});

export type TerminalViewAttributes = z.infer<typeof terminalViewAttributesSchema>;
export type Rgb = z.infer<typeof rgb>;
