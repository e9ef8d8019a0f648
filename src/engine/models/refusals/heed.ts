import { imageOmittedText } from '../../../shared/images.ts';
import type { ContentBlock, ModelMessage, ModelRequest, ToolSchema } from '../types.ts';
import { imagesIn, leftOutNotice, spareAttached, withoutSpare } from './fewer-images.ts';
import type { Lessons } from './lessons.ts';
import { sentTools } from './tool-schemas.ts';

/** A message for a model that takes no images. */
export function withoutImages(message: ModelMessage): ModelMessage {
  if (!message.content.some(block => block.type === 'image')) return message;
  const content = message.content.map(
    (block): ContentBlock => (block.type === 'image' ? { type: 'text', text: imageOmittedText } : block),
  );
  return { ...message, content };
}

/** The request without what the service has refused; what only one protocol has is left to its own file. */
export function heeded(request: ModelRequest, lessons: Lessons): ModelRequest {
  const { temperature, maxTokens, reasoning, tools, messages, ...rest } = request;
  return {
    ...rest,
    messages: lessons.noImages ? messages.map(withoutImages) : withoutSpare(messages, lessons),
    ...(tools ? { tools: sentTools(takenTools(tools, lessons)) } : {}),
    ...(temperature === undefined || lessons.noTemperature ? {} : { temperature }),
    ...(maxTokens === undefined || lessons.noLimit
      ? {}
      : { maxTokens: Math.min(maxTokens, lessons.longestAnswer ?? maxTokens) }),
    ...(reasoning === undefined || lessons.noEffort ? {} : { reasoning }),
  };
}

/** Where there are too many, the last ones of tool servers go first. */
function takenTools(tools: ToolSchema[], { refusedTools = [], mostTools }: Lessons): ToolSchema[] {
  const taken = tools.filter(({ name }) => !refusedTools.includes(name));
  if (mostTools === undefined || taken.length <= mostTools) return taken;
  const foreign = taken.filter(({ name }) => name.startsWith('mcp__'));
  const spare = new Set(foreign.slice(mostTools - taken.length));
  return taken.filter(tool => !spare.has(tool)).slice(0, mostTools);
}

const namedTools = 5;

/** What the user has to know of a request: the model did not get all of it. */
export function leftOut({ messages, tools = [] }: ModelRequest, lessons: Lessons): string[] {
  const texts: string[] = [];
  const images = imagesIn(messages).length;
  if (lessons.noImages && images > 0) {
    texts.push(`이 모델은 이미지를 받지 않아 이미지 ${images}개를 빼고 보냈습니다`);
  }
  const spare = lessons.noImages ? 0 : spareAttached(messages, lessons);
  if (spare > 0) texts.push(leftOutNotice(spare));
  const taken = new Set(takenTools(tools, lessons));
  const refused = tools.filter(tool => !taken.has(tool)).map(({ name }) => name);
  if (refused.length > 0) {
    const more = refused.length > namedTools ? ` 외 ${refused.length - namedTools}개` : '';
    texts.push(
      `이 모델이 받지 않는 도구는 빼고 보냈습니다: ${refused.slice(0, namedTools).join(', ')}${more}`,
    );
  }
  return texts;
}
