/** One answer with everything an answer can hold. */
export const longAnswer = {
  korean: `## 긴 답은 이렇게 보입니다

모델은 답을 **마크다운**으로 씁니다. 글이 오는 동안에도 화면은 *차분하게* 자리를 잡아야 해요.

### 목록

1. 번호가 있는 목록
2. 한 항목이 길어서 두 줄이 되어도 둘째 줄은 번호 아래가 아니라 글 아래에서 시작합니다.
   - 안쪽 목록
   - \`코드 조각\`이 들어간 항목

### 코드

\`\`\`ts
// 한국어 주석도 그대로 보입니다.
export function greet(name: string): string {
  return \`안녕하세요, \${name}님!\`;
}
\`\`\`

### 표

| 입력 | 보이는 것 | 걸리는 시간 |
|---|---|---:|
| \`생각\` | 생각하는 과정 | 3초 |
| \`천천히\` | 느린 답 | 15초 |
| \`끊긴 답\` | 끊긴 연결 | 1초 |

> 인용문입니다. 긴 답을 읽을 때 눈이 쉬어 가는 곳이에요.

---

여기까지가 답의 끝입니다.`,
  english: `## This is how a long answer looks

Models write their answers in **Markdown**. While the text is still coming, the page should stay *calm*.

### A list

1. A numbered item
2. An item so long that it needs a second line, which begins below the text and not below the number.
   - an inner list
   - an item with \`a piece of code\`

### Code

\`\`\`ts
// Comments keep their colour.
export function greet(name: string): string {
  return \`Hello, \${name}!\`;
}
\`\`\`

### A table

| type | to see | takes |
|---|---|---:|
| \`thinking\` | the thinking before an answer | 3 s |
| \`slow\` | a slow answer | 15 s |
| \`broken answer\` | a lost connection | 1 s |

> A quotation, where the eyes can rest.

---

That is the end of the answer.`,
};
