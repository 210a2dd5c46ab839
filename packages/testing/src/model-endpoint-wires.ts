// How the stand-in for a model's endpoint reads and answers each API form.

export type Fields = Record<string, unknown>;

export interface OfferedTool {
  name: string;
  /** The JSON schema of its input. */
  schema: Fields;
}

/** What the model says: a text, or one call of a tool. */
export type Turn = { text: string } | { tool: string; input: Fields };

export interface ModelWire {
  tools(request: Fields): OfferedTool[];
  /** Whether the model's last turn was a tool call. Agents may add texts of their own after its result. */
  hasCalledTool(request: Fields): boolean;
  /** The answer in one piece. */
  answer(turn: Turn, model: string): Fields;
  /** The same as the events of a stream. */
  stream(turn: Turn, model: string): (Fields | string)[];
}

const list = (value: unknown): Fields[] => (Array.isArray(value) ? (value as Fields[]) : []);
const fields = (value: unknown): Fields => (typeof value === 'object' && value !== null ? (value as Fields) : {});
const lastTurn = (messages: unknown): Fields | undefined => list(messages).findLast(({ role }) => role === 'assistant');
const half = (text: string): [string, string] => [text.slice(0, text.length / 2), text.slice(text.length / 2)];

let calls = 0;
const callId = (prefix: string): string => `${prefix}_standin_${(calls += 1)}`;

const anthropic: ModelWire = {
  tools: ({ tools }) => list(tools).map(({ name, input_schema }) => ({ name: String(name), schema: fields(input_schema) })),
  hasCalledTool: ({ messages }) => list(lastTurn(messages)?.['content']).some(({ type }) => type === 'tool_use'),
  answer: (turn, model) => ({
    id: callId('msg'),
    type: 'message',
    role: 'assistant',
    model,
    content: [
      'text' in turn ? { type: 'text', text: turn.text } : { type: 'tool_use', id: callId('toolu'), name: turn.tool, input: turn.input },
    ],
    stop_reason: 'text' in turn ? 'end_turn' : 'tool_use',
    stop_sequence: null,
    usage: { input_tokens: 10, output_tokens: 5 },
  }),
  stream: (turn, model) => {
    const { content, stop_reason, stop_sequence, usage, ...message } = anthropic.answer(turn, model);
    const block = list(content)[0]!;
    const deltas =
      'text' in turn
        ? half(turn.text).map((text) => ({ type: 'text_delta', text }))
        : half(JSON.stringify(turn.input)).map((partial_json) => ({ type: 'input_json_delta', partial_json }));
    return [
      { type: 'message_start', message: { ...message, content: [], stop_reason: null, stop_sequence: null, usage } },
      { type: 'content_block_start', index: 0, content_block: { ...block, ...('text' in turn ? { text: '' } : { input: {} }) } },
      ...deltas.map((delta) => ({ type: 'content_block_delta', index: 0, delta })),
      { type: 'content_block_stop', index: 0 },
      { type: 'message_delta', delta: { stop_reason, stop_sequence }, usage: { output_tokens: 5 } },
      { type: 'message_stop' },
    ];
  },
};

const chat: ModelWire = {
  tools: ({ tools }) =>
    list(tools).map(({ function: tool }) => ({ name: String(fields(tool)['name']), schema: fields(fields(tool)['parameters']) })),
  hasCalledTool: ({ messages }) => list(lastTurn(messages)?.['tool_calls']).length > 0,
  answer: (turn, model) => ({
    id: 'chatcmpl-standin',
    object: 'chat.completion',
    created: 0,
    model,
    choices: [
      {
        index: 0,
        message: {
          role: 'assistant',
          content: 'text' in turn ? turn.text : null,
          ...('tool' in turn && {
            tool_calls: [{ id: callId('call'), type: 'function', function: { name: turn.tool, arguments: JSON.stringify(turn.input) } }],
          }),
        },
        finish_reason: 'text' in turn ? 'stop' : 'tool_calls',
      },
    ],
    usage: { prompt_tokens: 10, completion_tokens: 5, total_tokens: 15 },
  }),
  stream: (turn, model) => {
    const { choices, usage, ...answer } = chat.answer(turn, model);
    const { message, finish_reason } = list(choices)[0]!;
    const call = list(fields(message)['tool_calls'])[0];
    const deltas =
      'text' in turn
        ? half(turn.text).map((content) => ({ role: 'assistant', content }))
        : [{ role: 'assistant', content: null, tool_calls: [{ index: 0, ...call }] }];
    const chunk = (delta: unknown, reason: unknown) => ({
      ...answer,
      object: 'chat.completion.chunk',
      choices: [{ index: 0, delta, finish_reason: reason }],
    });
    return [
      ...deltas.map((delta) => chunk(delta, null)),
      chunk({}, finish_reason),
      { ...answer, object: 'chat.completion.chunk', choices: [], usage },
      '[DONE]',
    ];
  },
};

const responses: ModelWire = {
  tools: ({ tools }) =>
    list(tools)
      .filter(({ type }) => type === 'function')
      .map(({ name, parameters }) => ({ name: String(name), schema: fields(parameters) })),
  hasCalledTool: ({ input }) =>
    list(input).findLast(({ type, role }) => type === 'function_call' || role === 'assistant')?.['type'] === 'function_call',
  answer: (turn, model) => ({
    id: 'resp_standin',
    object: 'response',
    created_at: 0,
    status: 'completed',
    error: null,
    incomplete_details: null,
    model,
    output: [
      'text' in turn
        ? {
            id: 'msg_standin',
            type: 'message',
            role: 'assistant',
            status: 'completed',
            content: [{ type: 'output_text', text: turn.text, annotations: [] }],
          }
        : {
            id: callId('fc'),
            type: 'function_call',
            call_id: callId('call'),
            name: turn.tool,
            arguments: JSON.stringify(turn.input),
            status: 'completed',
          },
    ],
    usage: {
      input_tokens: 10,
      input_tokens_details: { cached_tokens: 0 },
      output_tokens: 5,
      output_tokens_details: { reasoning_tokens: 0 },
      total_tokens: 15,
    },
  }),
  stream: (turn, model) => {
    const response = responses.answer(turn, model);
    const item = list(response['output'])[0]!;
    const at = { item_id: item['id'], output_index: 0 };
    const started = { ...response, status: 'in_progress', output: [], usage: null };
    const part = list(item['content'])[0];
    const inner =
      'text' in turn
        ? [
            { type: 'response.content_part.added', ...at, content_index: 0, part: { ...part, text: '' } },
            ...half(turn.text).map((delta) => ({ type: 'response.output_text.delta', ...at, content_index: 0, delta })),
            { type: 'response.output_text.done', ...at, content_index: 0, text: turn.text },
            { type: 'response.content_part.done', ...at, content_index: 0, part },
          ]
        : [
            { type: 'response.function_call_arguments.delta', ...at, delta: item['arguments'] },
            { type: 'response.function_call_arguments.done', ...at, name: turn.tool, arguments: item['arguments'] },
          ];
    const empty = 'text' in turn ? { content: [] } : { arguments: '' };
    return [
      { type: 'response.created', response: started },
      { type: 'response.in_progress', response: started },
      { type: 'response.output_item.added', output_index: 0, item: { ...item, ...empty, status: 'in_progress' } },
      ...inner,
      { type: 'response.output_item.done', output_index: 0, item },
      { type: 'response.completed', response },
    ].map((event, index) => ({ ...event, sequence_number: index }));
  },
};

export const MODEL_WIRES = { anthropic, chat, responses } as const;
