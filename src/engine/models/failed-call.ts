import { messageOf } from '../../shared/errors.ts';
import { ProviderError, untrustedText } from './errors.ts';
import { classifyModelError, type FailureClass } from './failures.ts';
import type { ModelInfo } from './types.ts';

type Called = Pick<ModelInfo, 'own' | 'cli' | 'wrapper'>;

const advice: { [kind in FailureClass]?: string | ((model: Called) => string) } = {
  auth: ({ own }) =>
    own
      ? 'API 키가 맞지 않습니다. 설정의 모델 탭에서 키를 확인하세요'
      : '이 계정으로는 모델을 쓸 수 없습니다. 다시 로그인하거나 다른 모델을 고르세요',
  not_found: '모델 서비스에 그 주소나 모델이 없습니다. 설정의 모델 탭에서 확인하거나 다른 모델을 고르세요',
  connection: ({ own }) =>
    own
      ? '모델 서비스에 연결하지 못했습니다. 서버가 켜져 있는지, 설정의 모델 탭에 있는 주소가 맞는지 확인하세요'
      : '모델 서비스에 연결하지 못했습니다. 인터넷 연결을 확인하세요',
  certificate: untrustedText,
  timeout: '모델이 제때 답하지 않았습니다. 다시 하거나 다른 모델을 고르세요',
  server: '모델 서비스에 문제가 생겼습니다. 잠시 뒤 다시 하거나 다른 모델을 고르세요',
  // Of a minute that is full the run itself speaks.
  http_429: '모델 서비스에 남은 잔액이나 한도가 없습니다. 그 서비스에서 충전하거나 다른 모델을 고르세요',
  http_200: '답을 받는 중에 끊겼습니다. 이어서 하라고 보내면 계속합니다',
};
const refused = '모델 서비스가 요청을 받지 않았습니다. 다른 모델을 고르거나 고쳐서 다시 하세요';
const program =
  '코딩 프로그램이 답하지 못했습니다. 다시 하고, 되풀이되면 설정의 모델 탭에서 그 프로그램을 확인하세요';
const signedOut = '로그인하지 않았습니다. 로그인한 뒤 다시 하세요';
const other = '모델에게서 답을 받지 못했습니다. 다시 하거나 다른 모델을 고르세요';

/**
 * What a person reads of a failed call: what to do, and then the words of whoever has failed, as `named` by whoever has
 * asked.
 */
export function failedCallText(
  error: unknown,
  model: Called,
  named: (message: string) => string = message => message,
): string {
  const message = messageOf(error);
  const cause = named(message);
  if (message.startsWith('not signed in')) return signedOut;
  // Our own texts say all that there is to say.
  if (!(error instanceof ProviderError) || /^[가-힣]/.test(message)) return cause;
  if (error.aborted) return `답을 받다가 멈췄습니다 (${cause})`;
  const kind = classifyModelError(error);
  const known = advice[kind] ?? (kind.startsWith('http_') ? refused : other);
  const isProgram = model.cli || model.wrapper;
  // Korean comes from here, not from the program, and says what helps.
  if (isProgram && /[가-힣]/.test(message)) return cause;
  const said = isProgram ? program : typeof known === 'function' ? known(model) : known;
  return `${said} (${cause})`;
}
