/**
 * Builds the HTML for signing in by code: a form to type the code, a page to decide on it and a
 * page that confirms the decision. They share one template and carry their state in form fields,
 * so they need no script. The forms name no action and therefore go back to the address of the
 * page itself.
 */
const escapes: { [sign: string]: string } = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
/**
 * Replaces in a single pass, so the ampersand of one replacement is not escaped a second time.
 */
const escaped = (text: string) => text.replace(/[&<>"]/g, sign => escapes[sign]!);

/**
 * Title and content go in as they stand; text from a request has to pass through `escaped` before
 * it gets here.
 */
function page(title: string, content: string): string {
  return `<!doctype html>
<html lang="ko"><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>
  body { font: 16px/1.6 Pretendard, "Malgun Gothic", "Noto Sans KR", sans-serif; word-break: keep-all;
    max-width: 26rem; margin: 12vh auto; padding: 0 1rem; color: #e6e8ee; background: #16181d }
  h1 { font-size: 1.4rem } code { font-size: 1.6rem; letter-spacing: .1em }
  button { font: inherit; padding: .5rem 1rem; margin: .25rem .25rem .25rem 0; border-radius: 8px; cursor: pointer;
    border: 1px solid #4a5060; color: inherit; background: none }
  button.main { display: block; width: 100%; font-weight: 600; border: 0; color: #0d1117; background: #8ab4ff }
  input { font: inherit } p { color: #aab0bd }
</style>
<h1>${title}</h1>
${content}
</html>`;
}

/**
 * The buttons send these values, and the server looks the posted one up in this list.
 */
export const decisions = ['approve', 'deny', 'wait'] as const;
export type Decision = (typeof decisions)[number];

/** One click signs in; the others show what else may happen to somebody. */
export function codePage(code: string): string {
  return page(
    '연습 로그인',
    `<p>앱에 보이는 코드와 같으면 승인하세요.</p><p><code>${escaped(code)}</code></p>
<form method="post"><input type="hidden" name="user_code" value="${escaped(code)}">
<button class="main" name="decision" value="approve">승인</button>
<button name="decision" value="wait">관리자 승인을 기다리는 계정으로</button>
<button name="decision" value="deny">거절</button></form>`,
  );
}

/** Also where the practice administrator lets in who waits. */
export const askForCodePage = (news = '', someoneWaits = false) =>
  page(
    '연습 로그인',
    `<p>${escaped(news || '앱에 보이는 코드를 입력하세요.')}</p>
<form><input name="user_code" autofocus> <button>계속</button></form>
${someoneWaits ? '<form method="post"><button name="admit">승인을 기다리는 계정 승인</button></form>' : ''}`,
  );

export const donePage = (decision: Decision) =>
  page(
    { approve: '로그인했습니다', deny: '거절했습니다', wait: '승인을 기다리는 계정입니다' }[decision],
    '<p>이 창을 닫고 앱으로 돌아가세요.</p>',
  );
