export const openSessionCap = 10;
export const openCapText = '열린 세션은 10개까지입니다. 다른 세션을 닫은 뒤 여세요.';
